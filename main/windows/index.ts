export {
  handlersOfBooks,
  resolveAuthorizedFileAccess,
  resolveAuthorizedScopedBook,
  type SenderScopes,
} from './access';
export type { PopoutBinding } from './bindings';
export { configureApplicationMenu } from './chrome';
export { MainWindowManager } from './manager';
