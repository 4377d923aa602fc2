import { isText } from '#shared/values';
import type { AcpPermissionRequest } from '../driver';

/**
 * Whether an agent asks for leave to use one of the tools that it was given. Some agents name the tool in the protocol's
 * field or in one of their own. Others begin the title with it, or have it only in an option such as "Always allow
 * book_read_file".
 */
export function isCallOfGivenTool({ toolCall, options = [] }: AcpPermissionRequest, tools: readonly string[]): boolean {
  const isGiven = (name: string) => tools.includes(name.replace(/^(mcp_+)?quilvane_+/, ''));
  const { kind, title = '', name, _meta } = toolCall ?? {};
  const told = [name, _meta?.toolName].find(isText);
  if (told) return isGiven(told);
  // The title of a command is the command itself, which could begin with anything.
  if (kind !== 'other') return false;
  return [...title.split(/\W/, 1), ...options.flatMap(({ name }) => name.split(/\W+/))].some(isGiven);
}
