export {
  type BookKey,
  cleanBookScopes,
  enablementOf,
  nameOf,
  type Source,
  spreadOverBooks,
  withBookMoved,
  withChange,
  withChoice,
} from './book-scopes';
export { decodeChinese, decodeUnicode } from './decode';
export { followBooks } from './follower';
export { migrateGlobalScopes } from './migration';
export * from './roots';
export { createKbSenderAuth, type KbSenderAuth } from './sender-scope';
