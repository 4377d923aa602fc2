export { handleAssistantSlashCommand } from './commands';
