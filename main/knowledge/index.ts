export type { KnowledgeBase } from './folders/knowledge-base';
export type { ReferenceShelf } from './shelf/shelf';
export { startKnowledge } from './start';
