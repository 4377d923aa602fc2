import { isPlainObject } from '#shared/values';

/** Words that a tool which only reads has no use for in its name. */
const WRITE_EXEC_TOOL_TOKENS = [
  ...['write', 'delete', 'remove', 'drop', 'update', 'create', 'edit', 'patch', 'exec', 'execute', 'shell', 'bash'],
  ...['eval', 'install', 'publish', 'send', 'commit', 'push', 'truncate', 'destroy', 'overwrite', 'upsert', 'modify'],
  ...['rm', 'unlink', 'mkdir', 'rmdir', 'chmod', 'chown', 'spawn', 'kill'],
  // Servers for notes change them by these, and most don't say that such a tool writes.
  ...['add', 'append', 'assign', 'attach', 'copy', 'import', 'insert', 'manage', 'move', 'put', 'rename', 'replace'],
  ...['restore', 'rollback', 'save', 'set', 'upload'],
];
const COMMANDING = /run[_-]?command|run[_-]?shell|eval[_-]?code|execute[_-]?sql/;

/** Whether a listed tool only reads, by what its server says of it and by the words of its name. */
export function isAllowedExternalKbTool(tool: unknown): tool is { name: string; description?: unknown } {
  if (!isPlainObject(tool) || typeof tool.name !== 'string' || !tool.name.trim()) return false;
  const hints = isPlainObject(tool.annotations) ? tool.annotations : {};
  if (hints.destructiveHint === true || hints.readOnlyHint === false) return false;
  if (COMMANDING.test(tool.name.toLowerCase())) return false;
  const words = tool.name
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .toLowerCase()
    .split(/[^a-z\d]+/);
  return !words.some((word) => WRITE_EXEC_TOOL_TOKENS.includes(word));
}
