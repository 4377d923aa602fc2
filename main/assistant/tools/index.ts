import { setImmediate } from 'node:timers/promises';
import { messageOf, SandboxError } from '../../errors';
import type { Args, Tool } from './arguments';
import { BOARD_TOOLS } from './board-tools';
import { DOCUMENT_TOOLS } from './book-tools';
import { CONNECTOR_TOOLS } from './connector-tools';
import type { ToolExecutionContext } from './context';
import { KNOWLEDGE_TOOLS } from './knowledge-tools';
import { getToolDisplayMeta } from './labels';
import { REFERENCE_TOOLS } from './reference-tools';
import { BOOK_MCP_TOOLS } from './table';
import { WEB_TOOLS } from './web-search';

export type { ToolExecutionContext } from './context';
export { getToolDisplayMeta } from './labels';
export { BOOK_MCP_TOOLS } from './table';

const LOOK_AT_LIST = '。请用 book_list_files 查看有哪些文件';

/** What a model is told beside some refusals. */
const NEXT_STEPS: Record<string, string> = {
  // The prompt lists no chapters, so models guess what they are called and where they lie.
  FILE_NOT_FOUND: LOOK_AT_LIST,
  FORBIDDEN_READ_PATH: LOOK_AT_LIST,
  // Most have read the text, and would only try the same again.
  PATCH_TARGET_NOT_FOUND: '。target 要与原文逐字相同，包括标点和段落间的空行',
};

/**
 * Makes the function that runs one of these tools, whoever calls it. The result can be written as JSON. It rejects with
 * what the caller shall know.
 */
function runnerOf<Context>(...groups: Record<string, Tool<Context>>[]) {
  const tools = new Map(groups.flatMap((group) => Object.entries(group)));
  return async (ctx: Context, name: string, args: Args, signal?: AbortSignal): Promise<unknown> => {
    signal?.throwIfAborted();
    const tool = tools.get(name);
    if (!tool) throw new Error(`未知工具: ${name}`);
    try {
      const result = await tool(ctx, args, signal);
      // Models call several tools at once, and each may take its time in a large book.
      await setImmediate();
      return result;
    } catch (error) {
      if (!(error instanceof Error)) throw error;
      const { code = '' } = error as NodeJS.ErrnoException;
      if (NEXT_STEPS[code]) error.message += NEXT_STEPS[code];
      const message = messageOf(error);
      if (message === error.message) throw error;
      // A model need not learn where the folders of this computer lie.
      throw new SandboxError(code, message);
    }
  };
}

export const executeBookMcpTool = runnerOf<ToolExecutionContext>(
  DOCUMENT_TOOLS,
  BOARD_TOOLS,
  REFERENCE_TOOLS,
  KNOWLEDGE_TOOLS,
  CONNECTOR_TOOLS,
  WEB_TOOLS,
);

/** The tools as the built-in engine takes them. */
export const BOOK_TOOL_TABLE = { tools: BOOK_MCP_TOOLS, getToolDisplayMeta, execute: executeBookMcpTool };

/** Only those that ask connectors. They need no book. */
export const CONNECTOR_TOOL_TABLE = {
  tools: BOOK_MCP_TOOLS.filter(({ name }) => name in CONNECTOR_TOOLS),
  getToolDisplayMeta,
  execute: runnerOf(CONNECTOR_TOOLS),
};
