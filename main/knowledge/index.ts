export * from './book-scopes';
export { connectorFollower, knowledgeFollower } from './followers';
export * from './roots';
export { createKbSenderAuth, type KbSenderAuth } from './sender-scope';
export { startKnowledge } from './start';
export type { BookKey, KnowledgeBase, ReferenceShelf } from './stores';
