export { startAssistant } from './start';

/** The tools through which a model asks connectors. */
export const loadConnectorTools = async () => (await import('./tools')).CONNECTOR_TOOL_TABLE;
