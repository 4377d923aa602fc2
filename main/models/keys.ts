import { isProviderId } from '#shared/model-channels';
import type { ApiConnection } from '#shared/records/settings';
import { trimmedText } from '#shared/values';
import type { SecretVault } from './vault';

export const secretKeyForProvider = (providerId: string) => `provider:${providerId}:apiKey`;
export const secretKeyForApiConnection = (id: string) => `api-conn:${id}:apiKey`;

/**
 * The key of a connection, or an empty text. A connection that has the id of a built-in provider may also use that
 * one's key.
 */
export function storedApiKey(vault: SecretVault, id: string): string {
  const names = isProviderId(id)
    ? [secretKeyForApiConnection(id), secretKeyForProvider(id)]
    : [secretKeyForApiConnection(id)];
  return names.map((name) => trimmedText(vault.get(name))).find(Boolean) ?? '';
}

/** Servers on the writer's own computer mostly ask for no key. */
export const isKeyOptional = ({ apiKeyOptional, protocol }: Pick<ApiConnection, 'apiKeyOptional' | 'protocol'>) =>
  apiKeyOptional === true || protocol === 'ollama';

/** What pages see of a key, or of an empty text when there is none: enough to recognise it. */
export function shownOfKey(key: string): { hasApiKey: boolean; maskedApiKey: string | null } {
  const shown = key.length > 10 ? 4 : key.length > 6 ? 2 : 0;
  return {
    hasApiKey: key !== '',
    maskedApiKey: (key && `${key.slice(0, shown)}***${key.slice(key.length - shown)}`) || null,
  };
}

/** Throws for a key that no request can carry. The request's own error would speak of bytes, or repeat the key. */
export function assertSendableKey(apiKey: string): void {
  if (/[^ -~]/.test(apiKey)) throw new Error('API 密钥中混入了不能识别的字符，请重新复制。');
}

/** Some servers repeat the key when they refuse it. Up to three letters are no secret, but part of other words. */
export const withoutKey = (text: string, apiKey: string) => (apiKey.length > 3 ? text.replaceAll(apiKey, '***') : text);
