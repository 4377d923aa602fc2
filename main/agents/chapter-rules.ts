import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { MANUSCRIPT_DIR_NAME as CHAPTERS } from '#shared/book-folder';

/** Others have taken over the form of Claude Code. To have them ask would not do: CodeBuddy runs what is allowed elsewhere. */
const DENIED = JSON.stringify({ permissions: { deny: [`Edit(//**/${CHAPTERS}/**)`, `Bash(*${CHAPTERS}*)`] } });

const RULES = {
  '.claude/settings.json': DENIED,
  '.codebuddy/settings.json': DENIED,
  '.qwen/settings.json': DENIED,
  // Gemini puts only an administrator's rules before the writer's.
  '.gemini/settings.json': '{"adminPolicyPaths":[".gemini/chapters.toml"]}',
  '.gemini/chapters.toml': `[[rule]]
toolName = ["replace", "write_file", "run_shell_command"]
argsPattern = '"(file_path":"[^"]*[/\\\\]${CHAPTERS}[/\\\\]|command":".*${CHAPTERS})'
decision = "deny"
priority = 999
`,
};

/**
 * For other work, the writer may have allowed an agent to change every file and to run every command unasked. The folder
 * in which it works for us has rules of its own, which keep its tools off the chapters even so.
 */
export function denyChapters(folder: string): void {
  for (const [path, text] of Object.entries(RULES)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}
