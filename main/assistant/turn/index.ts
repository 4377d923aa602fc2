export { interruptedAnswer, newMessage } from './messages';
export { executeAssistantTurn } from './turn';
