import type { Answer } from './engine/answer';
import type { Question } from './engine/client';
import type { EngineModel } from './engine/model';
import type { EngineTurnOptions, EngineTurnResult } from './engine/options';

export { isOwnServer, isValidEndpointBaseUrl, normalizeEngineBaseUrl } from './addresses';
export type { ApiConnectionManager, ResolvedConnection } from './connections';
export { describeModelFailure, isTruncated } from './engine/errors';
export { createEngineModelFromConnection } from './engine/model';
export type { EngineToolTable, EngineTurnOptions } from './engine/options';
export { startModels } from './start';
export type { SecretVault } from './vault';

/**
 * Asks a model, runs the tools that it calls and gives it their results, until it answers without a call. Rejects
 * with the signal's reason when that aborts, and otherwise with an error whose message is for the writer.
 */
export async function runEngineAssistantTurn<Context>(options: EngineTurnOptions<Context>): Promise<EngineTurnResult> {
  const { runTurn } = await import('./engine/turn');
  return runTurn(options);
}

/** Asks a model once. The message of an error is the vendor's, for `describeModelFailure`. */
export async function askModel(model: EngineModel, question: Question): Promise<Answer> {
  const client = await import('./engine/client');
  return client.askModel(model, question);
}
