import { AGENTS_FILENAME } from '#shared/book-folder';
import { pathAsNamed } from '../../files';
import { pathInBook } from '../book-path';
import { type Args, contentOf, proseOf, required, type Tool, textOf, trimmed } from './arguments';
import { listFilesForModel } from './file-list';
import {
  assertHeardOf,
  assertNotGone,
  assertStillAsRead,
  assertTurnGoesOn,
  finishBookWrite,
  guardedWrite,
  type InBook,
  noteRead,
} from './writes';

/** A tool that works on the book; without one it fails. */
export const inBook =
  (run: (ctx: InBook, args: Args) => unknown): Tool =>
  (ctx, args) => {
    const { adapter } = ctx;
    if (!adapter) throw new Error('当前未绑定具体作品目录，请先在工作区打开或选择一本小说。');
    return run({ ...ctx, adapter }, args);
  };

/** As `inBook`, for tools that change the book in another way than `guardedWrite`. */
export const changesBook = (run: (ctx: InBook, args: Args) => unknown): Tool =>
  inBook((ctx, args) => {
    assertTurnGoesOn(ctx);
    return run(ctx, args);
  });

/** The documents of the book, its memory, its creation log, and the skills of the turn. */
export const DOCUMENT_TOOLS: Record<string, Tool> = {
  book_list_files: inBook(({ adapter, openDocumentPath }) => listFilesForModel(adapter, openDocumentPath)),
  book_read_file: inBook((ctx, args) => {
    // Sent once: a model gets all that it has read again with each of its further steps.
    const path = pathOf(ctx, args);
    const { text, ...file } = ctx.adapter.readBookFile(path, ctx.textsRead.has(path) || ctx.isNamed(path));
    if (file.existed && !file.truncated) ctx.textsRead.set(file.path, text);
    return file;
  }),

  book_write_file: inBook((ctx, args) => {
    const path = pathOf(ctx, args);
    const content = contentOf(args, 'content');
    return guardedWrite(ctx, path, args.summary, '更新', (options) =>
      ctx.adapter.writeMaterialFile(path, content, {
        ...options,
        onBeforeWrite(change) {
          assertNotGone(ctx, change);
          assertHeardOf(ctx, change);
          assertStillAsRead(ctx, change.relPath, change.beforeContent);
          options.onBeforeWrite?.(change);
        },
      }),
    );
  }),
  book_patch_file: inBook((ctx, args) => {
    const path = pathOf(ctx, args);
    const replacement = contentOf(args, 'replacement');
    return guardedWrite(ctx, path, args.summary, '修补', (options) =>
      ctx.adapter.patchMaterialFile(path, textOf(args.target), replacement, options),
    );
  }),

  skill_read({ readSkillFile }, { skillId, filePath }) {
    const id = required(skillId, '缺少 skillId');
    // The prompt names the copies that agents read. Many skills write their links with "./", or with a heading behind.
    const path = fromHere(trimmed(filePath).replace(`.agents/skills/${id}/`, '')).replace(/(\.md)#.*/i, '$1');
    return readSkillFile(id, path || undefined);
  },

  memory_read: inBook((ctx) => {
    noteRead(ctx, AGENTS_FILENAME);
    return ctx.adapter.readMemory();
  }),
  memory_write(ctx, args) {
    const text = contentOf(args, 'text');
    if (!text.trim()) throw new Error('AGENTS.md 记忆内容不能为空');
    return writeMemory(ctx, { ...args, text });
  },

  log_read: inBook(({ adapter }, { limitEntries }) =>
    adapter.readLog(typeof limitEntries === 'number' ? { limitEntries } : {}),
  ),
  log_append: changesBook((ctx, { title, content }) => {
    const { entry, snapshot } = ctx.adapter.appendLog({ title: textOf(title), content: proseOf(content) });
    return finishBookWrite(ctx, snapshot, '', `追加创作日志 · ${trimmed(title)}`, { entry });
  }),
};

const pathOf = ({ adapter, openDocumentPath }: InBook, { path }: Args) =>
  pathAsNamed(adapter.bookRoot, pathInBook(adapter.bookRoot, fromHere(textOf(path)), openDocumentPath));

/** Models often begin a path with "./", as in a terminal. */
const fromHere = (path: string) => path.replace(/^(\.\/)+/, '');

const writeMemory = changesBook((ctx, { text, summary }) => {
  assertStillAsRead(ctx, AGENTS_FILENAME);
  const snapshot = ctx.adapter.writeMaterialFile(AGENTS_FILENAME, textOf(text));
  return finishBookWrite(ctx, snapshot, summary, '更新 AGENTS.md 长期记忆', {});
});
