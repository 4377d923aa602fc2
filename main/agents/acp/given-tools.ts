import type { AcpPermissionRequest } from '../driver';

/**
 * Whether an agent asks for leave to use one of the tools that it was given. The protocol has no field for the tool's
 * name, and few agents add one. Others begin the title with it, or have it only in an option such as "Always allow
 * book_read_file".
 */
export function isCallOfGivenTool({ toolCall, options = [] }: AcpPermissionRequest, tools: readonly string[]): boolean {
  const isGiven = (name: string) => tools.includes(name.replace(/^(mcp_+)?quilvane_+/, ''));
  const { kind, title = '', _meta } = toolCall ?? {};
  if (typeof _meta?.toolName === 'string') return isGiven(_meta.toolName);
  // The title of a command is the command itself, which could begin with anything.
  if (kind !== 'other') return false;
  return [...title.split(/\W/, 1), ...options.flatMap(({ name }) => name.split(/\W+/))].some(isGiven);
}
