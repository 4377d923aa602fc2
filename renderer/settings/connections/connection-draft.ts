import { endpointRoot } from '#shared/endpoint-root';
import type { ListedApiConnection, ProbeConnectionPayload, SaveApiConnectionPayload } from '#shared/records/models';
import type { ApiProtocol } from '#shared/records/settings';

const OLLAMA_ADDRESS = 'http://127.0.0.1:11434/v1';

export const PROTOCOL_OPTIONS: readonly { value: ApiProtocol; label: string; address: string }[] = [
  { value: 'openai', label: 'OpenAI 兼容', address: 'https://api.openai.com/v1' },
  { value: 'anthropic', label: 'Anthropic', address: 'https://api.anthropic.com' },
  {
    value: 'gemini',
    label: 'Google Gemini',
    address: 'https://generativelanguage.googleapis.com/v1beta/openai',
  },
  { value: 'ollama', label: '本地 Ollama', address: OLLAMA_ADDRESS },
];

/** A connection as it stands in the form. */
export interface ConnectionDraft {
  name: string;
  protocol: ApiProtocol;
  baseUrl: string;
  /** Empty to keep the stored key, which pages never get. */
  apiKey: string;
  enabledModels: readonly string[];
  defaultModel: string;
  /** What the service offers, as far as it is known. */
  listedModels: readonly string[];
}

export const draftOf = (connection?: ListedApiConnection): ConnectionDraft => ({
  name: connection?.name ?? '',
  protocol: connection?.protocol ?? 'openai',
  baseUrl: connection?.baseUrl ?? '',
  apiKey: '',
  enabledModels: connection?.enabledModels ?? [],
  defaultModel: connection?.defaultModel ?? '',
  listedModels: connection?.enabledModels ?? [],
});

export const withProtocol = (draft: ConnectionDraft, protocol: ApiProtocol): ConnectionDraft => ({
  ...draft,
  protocol,
  baseUrl: protocol === 'ollama' && !draft.baseUrl.trim() ? OLLAMA_ADDRESS : draft.baseUrl,
});

/** Turns a model on or off. One of those that are on is always the default. */
export function withModel(draft: ConnectionDraft, model: string, isOn: boolean): ConnectionDraft {
  const others = draft.enabledModels.filter((enabled) => enabled !== model);
  if (isOn) return { ...draft, enabledModels: [...others, model], defaultModel: draft.defaultModel || model };
  return {
    ...draft,
    enabledModels: others,
    defaultModel: draft.defaultModel === model ? (others[0] ?? '') : draft.defaultModel,
  };
}

export function withTypedModel(draft: ConnectionDraft, typed: string): ConnectionDraft {
  const model = typed.trim();
  if (!model) return draft;
  return {
    ...draft,
    listedModels: distinct([model], draft.listedModels),
    enabledModels: draft.enabledModels.includes(model) ? draft.enabledModels : [model, ...draft.enabledModels],
    defaultModel: draft.defaultModel || model,
  };
}

/** These compare texts, draw, speak or know no chat. Services list them among the others, often before them. */
const WRITES_NOTHING =
  /embed|\bbge\b|rerank|aqa|babbage|davinci|codex|computer|deep-research|dall-e|image|flux|diffusion|kolors|video|voice|speech/i;

export function withFetchedModels(draft: ConnectionDraft, models: readonly string[]): ConnectionDraft {
  const listed = { ...draft, listedModels: distinct(models, draft.enabledModels) };
  const first = models.find((model) => !WRITES_NOTHING.test(model)) ?? models[0];
  return first && draft.enabledModels.length === 0
    ? { ...listed, enabledModels: [first], defaultModel: first }
    : listed;
}

/** The models that the form offers: those that are on come first. */
export function offeredModels(
  { enabledModels, listedModels }: Pick<ConnectionDraft, 'enabledModels' | 'listedModels'>,
  filter = '',
): string[] {
  const sought = filter.trim().toLowerCase();
  return distinct(enabledModels, listedModels).filter((model) => model.toLowerCase().includes(sought));
}

/** The stored key belongs to the stored address, so another address needs a new one. */
export const isEndpointChanged = (draft: ConnectionDraft, stored: ListedApiConnection): boolean =>
  draft.protocol !== stored.protocol ||
  endpointRoot(draft.baseUrl, draft.protocol) !== endpointRoot(stored.baseUrl, stored.protocol);

export function savePayload(draft: ConnectionDraft, id?: string): SaveApiConnectionPayload {
  const enabledModels = distinct([draft.defaultModel.trim()], draft.enabledModels).filter(Boolean);
  return {
    ...probePayload(draft, id),
    name: draft.name.trim(),
    enabledModels,
    defaultModel: enabledModels[0] ?? '',
  };
}

export function probePayload({ protocol, ...typed }: ConnectionDraft, id?: string): ProbeConnectionPayload {
  // Examples show the key behind this word and in quotes, and one that was copied from two lines has a blank within.
  const apiKey = copied(typed.apiKey)
    .replace(/^.*\bbearer\s+/i, '')
    .replace(/["'\s]/g, '');
  return {
    ...(id && { id }),
    protocol,
    // An input method for Chinese writes the colon of "https:" in its own width.
    baseUrl: copied(typed.baseUrl).normalize('NFKC'),
    ...(apiKey && { apiKey }),
    apiKeyOptional: protocol === 'ollama',
  };
}

/** Without the characters that nobody sees, but that come along from some web pages. */
const copied = (text: string) => text.replace(/[\u200B-\u200F\u2060\uFEFF]/g, '').trim();

const distinct = (...lists: (readonly string[])[]) => [...new Set(lists.flat())];
