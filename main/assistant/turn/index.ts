export { interruptedAnswer, newMessage } from './messages';
export { type AssistantTurn, executeAssistantTurn } from './turn';
