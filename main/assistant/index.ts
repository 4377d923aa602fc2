export { startAssistant } from './start';

/** The tools through which a model reaches books and knowledge. */
export const loadBookTools = async () => (await import('./tools')).BOOK_TOOL_TABLE;
