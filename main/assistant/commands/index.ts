export { type CommandServices, handleAssistantSlashCommand } from './commands';
