export type { BookKey, KnowledgeBase, ReadScope, ReferenceCard, ReferenceShelf } from './stores';
