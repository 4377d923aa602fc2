import type { ApiProtocol } from './records/settings';

/**
 * The address that the paths of requests are appended to, whichever of its forms the writer has entered. Forms with the
 * same root are one endpoint, so they share its key.
 */
export function endpointRoot(baseUrl: string, protocol: ApiProtocol): string {
  const address = baseUrl.trim().replace(/\/+$/, '');
  if (protocol === 'anthropic') return address.replace(/(\/v1)?\/messages$/, '').replace(/\/v1$/, '');
  const root = address
    .replace(/\/(chat\/completions|responses)$/, '')
    // Google's other paths speak another protocol, and say that the key is wrong.
    .replace(/^(https:\/\/generativelanguage\.googleapis\.com)(\/(?!.*openai$).*)?$/, '$1/v1beta/openai');
  const hasPath = /^\w+:[\\/]*[^\\/]+[\\/]/.test(root);
  return hasPath ? root : `${root}/v1`;
}
