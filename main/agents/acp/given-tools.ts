import type { AcpPermissionRequest } from '../driver';

/**
 * Whether an agent asks for leave to use one of the tools that it was given. The protocol has no field for the tool's
 * name. Some agents begin the title with it, others have it only in an option such as "Always allow book_read_file".
 */
export function isCallOfGivenTool({ toolCall, options = [] }: AcpPermissionRequest, tools: readonly string[]): boolean {
  // The title of a command is the command itself, which could begin with anything.
  if (toolCall?.kind !== 'other') return false;
  const words = [...(toolCall.title ?? '').split(/\W/, 1), ...options.flatMap(({ name }) => name.split(/\W+/))];
  return words.some((word) => tools.includes(word.replace(/^(mcp_+)?quilvane_+/, '')));
}
