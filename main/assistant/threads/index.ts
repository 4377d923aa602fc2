export { AssistantSessionStore } from './store';
export { isSafeThreadId } from './thread-files';
export { DEFAULT_ASSISTANT_MODE_ID, deriveThreadTitle, NEW_THREAD_TITLE, oneLine } from './threads';
