export * from './book-scopes';
export * from './roots';
export type { BookKey, KnowledgeBase, ReadScope, ReferenceCard, ReferenceShelf } from './stores';
