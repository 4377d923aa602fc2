export { assertValidHttpsUpdateUrl, sanitizeCustomUpdateUrl, validateHttpsUpdateUrl } from './address';
export { normalizeUpdateChannelMode } from './source-preferences';
