export { AssistantModeStore } from './store';
