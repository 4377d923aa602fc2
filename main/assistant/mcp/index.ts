export { ensureEntryMcpServer, grantForAgent, grantForTurn } from './entry-server';
export type { McpGrant } from './server';
export { buildEntryToolExecutionContext, type CreateToolContext } from './tool-context';
