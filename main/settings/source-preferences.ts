import type { UpdateChannelMode } from '#shared/records/settings';

/** Where updates are looked for when the user has not said. */
export const normalizeUpdateChannelMode = (value: unknown): UpdateChannelMode =>
  value === 'official-custom' || value === 'github-direct' ? value : 'auto';
