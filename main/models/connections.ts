import type { ApiProtocol, ProviderId } from '#shared/records/settings';

/** A connection with its key and the model to call. */
export interface ResolvedConnection {
  id: string;
  name: string;
  protocol: ApiProtocol;
  /** As it was stored. */
  baseUrl: string;
  /** Empty when the connection has no model. */
  model: string;
  /** Empty when there is none. Never log it, show it or put it into arguments of a process. */
  apiKey: string;
  hasApiKey: boolean;
  apiKeyOptional: boolean;
  /** The built-in provider of the same id, or else "openai". Absent when there is no such connection. */
  preset?: { id: ProviderId; name: string; apiKeyOptional: boolean };
}
