export { executeAssistantTurn } from './turn';
