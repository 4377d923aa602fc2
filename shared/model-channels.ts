import { type ChannelTarget, DEFAULT_MODEL_BY_PROVIDER, type ProviderId } from './records/settings';

export const isProviderId = (value: unknown): value is ProviderId =>
  typeof value === 'string' && Object.hasOwn(DEFAULT_MODEL_BY_PROVIDER, value);

export const getDefaultModelForProvider = (providerId?: string): string =>
  DEFAULT_MODEL_BY_PROVIDER[isProviderId(providerId) ? providerId : 'deepseek'];

/** The key under which a slot remembers the model last chosen on this channel. */
export function makeChannelKey(target: ChannelTarget): string {
  return target.kind === 'external-cli'
    ? `external-cli:${target.cliInstanceId.trim() || 'agy'}`
    : `builtin-engine:${target.connectionId?.trim() || target.providerId || 'deepseek'}`;
}
