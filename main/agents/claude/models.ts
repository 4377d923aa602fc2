/*
 * Finds the models to offer for Claude Code, using the environment it is given. With an API key it
 * asks the endpoint for its list; if that yields nothing, the model named in the tool's settings
 * file stands in. Failures end in a shorter or empty list, not in an error.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { assertSafeCliModelId } from '#shared/cli-models';
import type { CliModelOption } from '#shared/records/agents';
import { isPlainObject, trimmedText } from '#shared/values';
import { attempt } from '../../attempt';
import { fetchWithoutRedirect } from '../../fetch';
import { isValidEndpointBaseUrl, normalizeEngineBaseUrl } from '../../models';
import { type Environment, homeFolder } from '../../programs';
import { textWithin } from '../../text-within';
import { timeLimit } from '../../time-limit';

const CLAUDE_MODELS_TIMEOUT_MS = 6000;
const MAX_ANSWER_BYTES = 512 * 1024;
const MAX_MODELS = 200;
const PUBLIC_ADDRESS = 'https://api.anthropic.com';

/** The models that the tool can use: all that the writer's key opens, else the one in the tool's settings. */
export async function probeClaudeModels(env: Environment, signal?: AbortSignal): Promise<CliModelOption[]> {
  const configured = readClaudeSettingsModel(env);
  // A timeout, an abort, a network error and an answer that is no JSON all count as an empty list,
  // so the configured model can still be offered.
  const listed = await fetchModels(env, configured, signal).catch(() => []);
  if (listed.length > 0 || !configured) return listed;
  return [{ id: configured, name: configured, isDefault: true, source: 'probed' }];
}

async function fetchModels(env: Environment, configured: string | undefined, signal?: AbortSignal) {
  const key = trimmedText(env.ANTHROPIC_API_KEY);
  const baseUrl = trimmedText(env.ANTHROPIC_BASE_URL) ?? PUBLIC_ADDRESS;
  // Without a key nothing is sent, not even to the public address.
  if (!key || signal?.aborted || !isValidEndpointBaseUrl(baseUrl)) return [];
  const limit = timeLimit(CLAUDE_MODELS_TIMEOUT_MS);
  const response = await fetchWithoutRedirect(`${normalizeEngineBaseUrl(baseUrl, 'anthropic')}/v1/models`, {
    headers: { 'x-api-key': key, 'anthropic-version': '2023-06-01', accept: 'application/json' },
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  if (!response.ok) return [];
  const answer: unknown = JSON.parse(
    await textWithin(MAX_ANSWER_BYTES, response.body, 'The list of models is too long'),
  );
  const models = new Map<string, CliModelOption>();
  // The cut comes before the checks, so entries that are skipped as unusable or repeated use up
  // the 200 too.
  for (const item of isPlainObject(answer) && Array.isArray(answer.data) ? answer.data.slice(0, MAX_MODELS) : []) {
    const id = isPlainObject(item) ? safeModelId(item.id) : undefined;
    if (!id || models.has(id)) continue;
    const name = trimmedText(item.display_name) ?? id;
    // Only an exact match is marked: if the settings say "opus" and the list has just longer ids,
    // no model is the default.
    models.set(id, { id, name, source: 'probed', ...(id === configured && { isDefault: true }) });
  }
  return [...models.values()];
}

function readClaudeSettingsModel(env: Environment): string | undefined {
  const path = join(homeFolder(env), '.claude', 'settings.json');
  const settings: unknown = attempt(() => JSON.parse(readFileSync(path, 'utf8')));
  return isPlainObject(settings) ? safeModelId(settings.model) : undefined;
}

/**
 * An id that the check rejects by throwing becomes undefined, as does an empty one, so callers
 * need to test for just one kind of absence.
 */
const safeModelId = (value: unknown) => attempt(() => assertSafeCliModelId(trimmedText(value) ?? '')) || undefined;
