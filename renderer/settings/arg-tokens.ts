/**
 * Splits arguments at blanks. Quotes keep blanks together; in double quotes a backslash keeps a quote or another
 * backslash as it is, and is a character like any other in the paths of Windows.
 */
export const splitArgTokens = (text: string): string[] => split(text, '\\');

/**
 * The same, but a backslash is a character like any other, as in the paths of Windows. Arguments may also be copied
 * from a README, which prints them as a list in JSON.
 */
export function splitCommandArgs(line: string): string[] {
  const isList = /^[\s,[\]]*$/.test(line.replace(/"[^"]*"/g, ''));
  return isList ? [...line.matchAll(/"([^"]+)"/g)].map(([, text]) => text!) : split(line);
}

function split(text: string, escaping?: string): string[] {
  const tokens: string[] = [];
  let token = '';
  let quote = '';
  const end = () => {
    if (token) tokens.push(token);
    token = '';
  };
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!;
    if (character === quote) quote = '';
    else if (quote === '"' && character === escaping && /["\\]/.test(text[at + 1] ?? '')) token += text[++at];
    else if (quote) token += character;
    else if (character === '"' || character === "'") quote = character;
    else if (/\s/.test(character)) end();
    else token += character;
  }
  end();
  return tokens;
}

/** `splitArgTokens` makes the same tokens of the result. */
export const formatArgTokens = (tokens: readonly string[] = []): string =>
  tokens.map((token) => (/[\s"']/.test(token) ? `"${token.replace(/[\\"]/g, '\\$&')}"` : token)).join(' ');

/** Windows puts quotes around the paths that are copied from its file manager. */
export const typedPath = (text: string): string => text.trim().replace(/^"([^"]*)"$/, '$1');

/** Reads lines such as `NAME=value`. Undefined when there is none. */
export function parseEnvLines(text: string): Record<string, string> | undefined {
  const variables: Record<string, string> = {};
  for (const line of text.split('\n').map((each) => each.trim())) {
    const at = line.indexOf('=');
    if (at > 0) variables[line.slice(0, at).trim()] = line.slice(at + 1);
  }
  return Object.keys(variables).length > 0 ? variables : undefined;
}
