const REDIRECTS = [301, 302, 303, 307, 308];

/**
 * Fetches without following a redirect, because the key in a request must not go to another server. The option for that,
 * `redirect: 'error'`, is of no use: once Node 20 has collected garbage, an answer that stalls no longer ends with its
 * signal, and so neither the writer nor a time limit can stop it.
 */
export const fetchWithoutRedirect: typeof fetch = async (address, init) => {
  const response = await fetch(address, { ...init, redirect: 'manual' });
  if (!REDIRECTS.includes(response.status)) return response;
  await response.body?.cancel();
  throw new TypeError('fetch failed', { cause: new Error('unexpected redirect') });
};
