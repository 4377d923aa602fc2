import type { EngineTurnOptions, EngineTurnResult } from './engine/options';

export { isValidEndpointBaseUrl, normalizeEngineBaseUrl } from './addresses';
export type { ApiConnectionManager, ResolvedConnection } from './connections';
export type { EngineTool, EngineToolTable, EngineTurnOptions, EngineTurnResult } from './engine/options';
export { startModels } from './start';
export type { SecretVault } from './vault';

/**
 * Asks a model, runs the tools that it calls and gives it their results, until it answers without a call. Rejects
 * with the signal's reason when that aborts, and otherwise with an error whose message is for the writer.
 */
export async function runEngineAssistantTurn<Context>(options: EngineTurnOptions<Context>): Promise<EngineTurnResult> {
  // The client for models is large, so it is loaded with the first request.
  const { runTurn } = await import('./engine/turn');
  return runTurn(options);
}
