export { ensureEntryMcpServer, issueExternalCliMcpGrant } from './entry-server';
export { buildEntryToolExecutionContext } from './tool-context';
