/**
 * How hard a model is asked to think. Tools and vendors use many words for it; here there is one, and a guess of
 * what a model supports when nobody says.
 */
import { CLI_DEFAULT_MODEL_ID, type ReasoningEffortLevel } from './records/settings';

/** From the weakest to the strongest. "default" isn't one of them: it leaves the choice to the model. */
const REASONING_EFFORT_ORDER = ['off', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const;

/** An effort that was chosen, and is sent. */
export type ReasoningEffort = (typeof REASONING_EFFORT_ORDER)[number];

export const isReasoningEffort = (value: unknown): value is ReasoningEffort =>
  REASONING_EFFORT_ORDER.includes(value as ReasoningEffort);

export const isReasoningEffortLevel = (value: unknown): value is ReasoningEffortLevel =>
  value === 'default' || isReasoningEffort(value);

const EFFORT_OF_WORD = new Map<string, ReasoningEffort>([
  ['off', 'off'],
  ['none', 'off'],
  ['disabled', 'off'],
  ['low', 'low'],
  ['minimal', 'low'],
  ['medium', 'medium'],
  ['med', 'medium'],
  ['normal', 'medium'],
  ['high', 'high'],
  ['xhigh', 'xhigh'],
  ['extra-high', 'xhigh'],
  ['extra_high', 'xhigh'],
  ['max', 'max'],
  ['maximum', 'max'],
  ['ultra', 'ultra'],
]);

export const normalizeEffortToken = (token: string | undefined): ReasoningEffort | undefined =>
  EFFORT_OF_WORD.get((token ?? '').trim().toLowerCase());

export const sortEfforts = (efforts: Iterable<unknown>): ReasoningEffort[] => {
  const given = new Set(efforts);
  return REASONING_EFFORT_ORDER.filter((effort) => given.has(effort));
};

const THREE_LEVELS: readonly ReasoningEffort[] = ['low', 'medium', 'high'];
const THREE_LEVELS_OR_OFF: readonly ReasoningEffort[] = ['off', ...THREE_LEVELS];

const THINKS = /claude-(3[.-]7|4|(sonnet|opus|haiku)-4)|(^|[-_/])o[134]([-_]|$)|gpt-5/;
const THINKS_OR_NOT = /deepseek-(reasoner|r1)|(^|[-_/])r1([-_:]|$)|\bqwq\b|thinking|gemini-(2\.5|3|4)/;

/** What a model probably supports, by its family. Empty when nothing is known. */
export function inferSupportedEfforts(cliId: string, modelId: string): ReasoningEffort[] {
  const cli = cliId.trim().toLowerCase();
  const model = modelId.trim().toLowerCase();
  if (cli === 'codex') return [...THREE_LEVELS];
  if (!model || model === CLI_DEFAULT_MODEL_ID) return [];
  if (cli === 'claude' || THINKS.test(model)) return [...THREE_LEVELS];
  return THINKS_OR_NOT.test(model) ? [...THREE_LEVELS_OR_OFF] : [];
}
