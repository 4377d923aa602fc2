export { ensureEntryMcpServer, issueExternalCliMcpGrant } from './entry-server';
export { buildEntryToolExecutionContext, type CreateToolContext } from './tool-context';
