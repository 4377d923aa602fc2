export { startAssistant } from './start';
