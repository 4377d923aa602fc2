import type { ApiConnection, ApiProtocol, ProviderId } from './settings';

/** A built-in provider with the user's changes and the state of its key. */
export interface ProviderProfile {
  id: ProviderId;
  name: string;
  subtitle: string;
  protocol: 'openai' | 'anthropic';
  defaultBaseUrl: string;
  defaultModel: string;
  suggestedModels: string[];
  apiKeyOptional: boolean;
  /** Tells where a key is to be had. */
  docHint: string;
  baseUrl: string;
  model: string;
  hasApiKey: boolean;
  maskedApiKey: string | null;
}

/** The slots that a saved endpoint is to serve from now on. */
export type ApplyTo = 'assistant' | 'expansion' | 'both' | 'none';

/** Without a key the stored one stays; an empty `baseUrl` or `model` goes back to the preset's. */
export interface SaveProviderPayload {
  providerId: ProviderId;
  apiKey?: string;
  clearApiKey?: boolean;
  baseUrl?: string;
  model?: string;
  setActive?: boolean;
  applyTo?: ApplyTo;
}

export interface TestProviderPayload {
  providerId: ProviderId;
  baseUrl?: string;
  model?: string;
  apiKey?: string;
}

export interface ListedApiConnection extends ApiConnection {
  apiKeyOptional: boolean;
  hasApiKey: boolean;
  maskedApiKey: string | null;
}

/** Without an id a new connection is made; without a key the stored one stays. */
export interface SaveApiConnectionPayload {
  id?: string;
  name: string;
  protocol: ApiProtocol;
  baseUrl: string;
  apiKey?: string;
  clearApiKey?: boolean;
  enabledModels?: string[];
  defaultModel?: string;
  apiKeyOptional?: boolean;
  applyTo?: ApplyTo;
}

/** An endpoint as it stands in the form, saved or not. `model` matters to the test only. */
export interface ProbeConnectionPayload {
  id?: string;
  name?: string;
  protocol: ApiProtocol;
  baseUrl: string;
  apiKey?: string;
  apiKeyOptional?: boolean;
  model?: string;
}

export interface ModelListResult {
  models: string[];
  /** For the writer. */
  message: string;
}

/** Carries the id of what was tested: a connection, or one of the built-in providers. */
export interface ConnectionTestResult {
  ok: boolean;
  connectionId?: string;
  providerId?: ProviderId;
  model: string;
  latencyMs: number;
  /** Only of a failure: "KEY_REQUIRED", "TIMEOUT", "HTTP_401" … */
  errorCode?: string;
  message: string;
}
