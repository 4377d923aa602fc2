export { interruptionNote, lostAnswer } from './recover';
export { AssistantSessionStore } from './store';
export { isSafeThreadId } from './thread-files';
export { createThreadRecord, DEFAULT_ASSISTANT_MODE_ID, deriveThreadTitle, NEW_THREAD_TITLE, oneLine } from './threads';
