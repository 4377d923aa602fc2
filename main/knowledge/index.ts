export * from './book-scopes';
export type { KnowledgeBase } from './folders/knowledge-base';
export { connectorFollower, knowledgeFollower } from './followers';
export * from './roots';
export { createKbSenderAuth, type KbSenderAuth } from './sender-scope';
export type { ReferenceShelf } from './shelf/shelf';
export { startKnowledge } from './start';
