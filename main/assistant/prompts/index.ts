export { isSamePassage, recordKbCitation } from './citations';
export { buildHandoffContext, digestEarlierTurns, earlierTurns, type HandoffContext } from './handoff';
export { formatHistoryMessages, MAX_SUMMARY_CHARS } from './history';
export { buildKbDirectoryMapPrompt, retrieveKbPriorityContext } from './knowledge-blocks';
export { buildBookSystemPrompt, MAX_LISTED_MATERIALS, MAX_MEMORY_CHARS } from './system-prompt';
export { buildUserTurnPrompt } from './user-prompt';
