import { fetchWithoutRedirect } from '../fetch';

/** The addresses that have taken a key as a bearer token only. One gateway may lead to several services. */
const takingTokens = new Set<string>();

/**
 * Asks once more where a service with Anthropic's protocol refuses the key: some take it only in the header that all other
 * protocols have for it.
 */
export const fetchWithKey: typeof fetch = async (address, init) => {
  const { 'x-api-key': key, ...headers } = Object.fromEntries(new Headers(init?.headers));
  if (!key) return fetchWithoutRedirect(address, init);
  const url = String(address);
  const withToken = { ...init, headers: { ...headers, authorization: `Bearer ${key}` } };
  if (takingTokens.has(url)) return fetchWithoutRedirect(address, withToken);
  const answer = await fetchWithoutRedirect(address, init);
  if (answer.status !== 401) return answer;
  const second = await fetchWithoutRedirect(address, withToken);
  if (second.ok) takingTokens.add(url);
  const isRefused = [401, 403].includes(second.status);
  await (isRefused ? second : answer).body?.cancel();
  return isRefused ? answer : second;
};
