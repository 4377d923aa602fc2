import { isText } from '#shared/values';
import type { AcpPermissionRequest } from '../driver';
import { UNKNOWN_KIND } from './session';

/**
 * Whether an agent asks for leave to use one of the tools that it was given. Some agents name the tool in the protocol's
 * field or in one of their own. Others begin the title with it, or have it only in an option such as "Always allow
 * book_read_file". Codex has it only in the title that it `told` before it asked.
 */
export function isCallOfGivenTool(
  { toolCall, options = [] }: AcpPermissionRequest,
  tools: readonly string[],
  told = '',
): boolean {
  const isGiven = (name: string) => tools.includes(name.replace(/^(mcp_+)?quilvane_+/, ''));
  const { kind, title = '', name, _meta } = toolCall ?? {};
  const named = [name, _meta?.toolName].find(isText);
  if (named) return isGiven(named);
  if (kind === UNKNOWN_KIND && told.startsWith(TOLD_BY_CODEX)) return isGiven(told.slice(TOLD_BY_CODEX.length));
  // The title of a command is the command itself, which could begin with anything.
  if (kind !== 'other') return false;
  return [...title.split(/\W/, 1), ...options.flatMap(({ name }) => name.split(/\W+/))].some(isGiven);
}

const TOLD_BY_CODEX = 'Tool: quilvane/';
