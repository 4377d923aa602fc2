export { ensureEntryMcpServer, grantForAgent, grantForTurn } from './entry-server';
export { buildEntryToolExecutionContext, type CreateToolContext } from './tool-context';
