/**
 * Some agent tools list a model once for each effort ("gpt-5-low", "gpt-5-high"). Here these become one model with
 * a choice of efforts, and the writer's choice becomes again what the tool understands.
 */

import {
  inferSupportedEfforts,
  isReasoningEffort,
  isReasoningEffortLevel,
  normalizeEffortToken,
  type ReasoningEffort,
  sortEfforts,
} from './reasoning-efforts';
import type { CliModelOption } from './records/agents';
import { CLI_DEFAULT_MODEL_ID, type ReasoningEffortLevel } from './records/settings';

export interface NormalizedCliModel extends Omit<CliModelOption, 'source'> {
  supportedEfforts?: ReasoningEffort[];
  /** The tool's own id of this model for each effort; only when it lists them one by one. */
  variantIdByEffort?: Partial<Record<ReasoningEffort, string>>;
}

const EFFORT_ID_SUFFIX_RE = /^(.+?)[-_](xhigh|high|medium|low|off|max|ultra)$/i;
const EFFORT_NAME_SUFFIX_RE = /^(.+?)[(（](xhigh|high|medium|low|off|max|ultra)[)）]$/i;

function parseRawModelVariant(raw: CliModelOption) {
  const id = raw.id.trim();
  const name = raw.name?.trim() || id;
  const [, idBase, idWord] = EFFORT_ID_SUFFIX_RE.exec(id) ?? [];
  const [, nameBase, nameWord] = EFFORT_NAME_SUFFIX_RE.exec(name) ?? [];
  const baseId = idBase?.trim() || id;
  // A tool that gives no names repeats the id, whose effort would contradict the one that is chosen.
  const plainName = name === id ? baseId : name;
  return {
    baseId,
    baseName: (nameWord ? nameBase?.trim() : plainName) || baseId,
    effort: normalizeEffortToken(idWord) ?? normalizeEffortToken(nameWord),
    raw,
  };
}

/** One entry for each model, in the order of the list. */
export function normalizeCliModels(cliId: string, rawModels: readonly CliModelOption[]): NormalizedCliModel[] {
  const models = new Map<string, { model: NormalizedCliModel; listed: Set<unknown> | null }>();
  for (const raw of rawModels) {
    if (!raw.id?.trim()) continue;
    const { baseId, baseName, effort } = parseRawModelVariant(raw);
    const key = baseId.toLowerCase();
    const found = models.get(key) ?? { model: { id: baseId, name: baseName }, listed: null };
    models.set(key, found);
    const { model } = found;
    const known = model.variantIdByEffort;
    if (raw.description) model.description ??= raw.description;
    if (raw.supportedEfforts) found.listed = new Set([...(found.listed ?? []), ...raw.supportedEfforts]);
    if (isReasoningEffortLevel(raw.defaultEffort)) model.defaultEffort ??= raw.defaultEffort;
    if (raw.isDefault) model.isDefault = true;
    if (effort) model.variantIdByEffort = { ...model.variantIdByEffort, [effort]: known?.[effort] ?? raw.id.trim() };
    else Object.assign(model, { id: baseId, name: baseName });
  }
  return [...models.values()].map(({ model, listed }) => {
    const variants = Object.keys(model.variantIdByEffort ?? {});
    const known = listed || variants.length > 0;
    const efforts = known ? sortEfforts([...(listed ?? []), ...variants]) : inferSupportedEfforts(cliId, model.id);
    return listed || efforts.length > 0 ? { ...model, supportedEfforts: efforts } : model;
  });
}

/**
 * The model and effort of a choice that may have been stored when the list still had one entry for each effort.
 * `model` is undefined when the tool doesn't list it.
 */
export function findChosenModel(
  models: readonly NormalizedCliModel[],
  modelId: string,
): { model?: NormalizedCliModel; effort?: ReasoningEffort } {
  const model = models.find(({ id }) => id === modelId);
  if (model) return { model };
  for (const model of models) {
    const variants = Object.entries(model.variantIdByEffort ?? {}) as [ReasoningEffort, string][];
    const variant = variants.find(([, id]) => id === modelId);
    if (variant) return { model, effort: variant[0] };
  }
  return {};
}

/** What a tool is sent for the writer's choice. */
export function resolveEffectiveCliModelAndEffort(
  cliId: string,
  rawModels: readonly CliModelOption[],
  selectedModelId: string | undefined,
  selectedEffort: ReasoningEffortLevel | undefined,
): { effectiveModelId: string; effectiveEffort?: ReasoningEffort } {
  const selected = selectedModelId?.trim() || CLI_DEFAULT_MODEL_ID;
  const chosenEffort = isReasoningEffort(selectedEffort) ? selectedEffort : undefined;
  const sent = (effectiveModelId: string, effort?: ReasoningEffort) => ({
    effectiveModelId,
    ...(effort && { effectiveEffort: effort }),
  });
  if (selected === CLI_DEFAULT_MODEL_ID) return sent(selected, chosenEffort);

  const { model, effort: storedEffort } = findChosenModel(normalizeCliModels(cliId, rawModels), selected);
  const effort = chosenEffort ?? storedEffort;
  const variants = model?.variantIdByEffort;
  if (!model || !variants) return sent(model?.id ?? selected, effort);
  const exact = effort && variants[effort];
  if (exact) return sent(exact);
  const hasPlainId = rawModels.some(({ id }) => id?.trim() === model.id);
  const nearest = variants.medium ?? variants.high ?? variants.low ?? Object.values(variants)[0];
  return sent(hasPlainId || !nearest ? model.id : nearest, effort);
}

/** Keeps a model's id from being read as an option of the command line, or as several arguments. */
export function assertSafeCliModelId(modelId: string): string {
  const id = modelId.trim();
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
  if (id.length > 160 || id.startsWith('-') || /[\x00-\x1f\x7f\s]/.test(id)) {
    throw new Error(`模型名称包含不安全字符或格式无效：${id.slice(0, 64)}`);
  }
  return id;
}

/** The models that a tool reported, then those that the writer added by name. */
export function mergeModelOptions(
  probed: readonly CliModelOption[],
  customModels: readonly string[] = [],
): CliModelOption[] {
  const merged = [...probed];
  for (const id of customModels.map((name) => name.trim())) {
    if (id && !merged.some((model) => model.id === id)) merged.push({ id, name: id, source: 'custom' });
  }
  return merged;
}
