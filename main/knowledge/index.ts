export * from './book-scopes';
export { connectorFollower, knowledgeFollower } from './followers';
export * from './roots';
export { runStartupKbScopeMigration } from './scope-migration';
export { createKbSenderAuth, type KbSenderAuth } from './sender-scope';
export { startKnowledge } from './start';
export type { BookKey, KnowledgeBase, ReadScope, ReferenceCard, ReferenceShelf } from './stores';
