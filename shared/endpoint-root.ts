import type { ApiProtocol } from './records/settings';

/**
 * The address that the paths of requests are appended to, whichever of its forms the writer has entered. Forms with the
 * same root are one endpoint, so they share its key.
 */
export function endpointRoot(baseUrl: string, protocol: ApiProtocol): string {
  const address = baseUrl.trim().replace(/\/+$/, '');
  if (protocol === 'anthropic') return address.replace(/(\/v1)?\/messages$/, '').replace(/\/v1$/, '');
  const root = address.replace(/\/chat\/completions$/, '');
  const hasPath = /^\w+:[\\/]*[^\\/]+[\\/]/.test(root);
  return hasPath ? root : `${root}/v1`;
}
