import { statSync } from 'node:fs';
import { join } from 'node:path';
import { MANUSCRIPT_DIR_NAME } from '#shared/book-folder';
import { splitPath } from '#shared/document-file';
import type { VaultBookAdapter, WriteOptions } from '../../book';
import { SandboxError } from '../../errors';
import type { WriteSnapshot } from '../../files';
import { followUp } from '../../follow-up';
import type { BeforeWriteInfo } from '../checkpoints';
import { MAX_LISTED_MATERIALS } from '../prompts';
import { trimmed } from './arguments';
import type { ToolExecutionContext } from './context';

/**
 * Every write of the assistant can be taken back, and no chapter is rewritten before the time machine has its old
 * text. Snapshot, announcement, file and record follow each other without a pause, so nothing can come between them.
 */

/** What a model is told about its write. The texts themselves are kept for the writer. */
interface BookWriteResult {
  ok: true;
  changeId: string;
  checkpointCommitFailed?: true;
  warning?: string;
  relPath: string;
  addedLines: number;
  removedLines: number;
}

/**
 * Writes a document of the book. `write` gets the options for the adapter; `verb` begins the summary of a change to an
 * existing document when the model gave none.
 */
export function guardedWrite(
  ctx: InBook,
  path: string,
  summary: unknown,
  verb: string,
  write: (options: WriteOptions) => WriteSnapshot,
) {
  const isManuscript = splitPath(path).some((segment) => segment.toLowerCase() === MANUSCRIPT_DIR_NAME);
  assertTurnGoesOn(ctx, isManuscript);
  let stagedId: string | undefined;
  const onBeforeWrite = (info: BeforeWriteInfo) => {
    const { relPath, existedBefore, beforeContent } = info;
    if (isChapter(relPath) && existedBefore) keepOldText(ctx, { relPath, content: beforeContent });
    stagedId = ctx.stageWriteCheckpoint(info, trimmed(summary) || defaultSummary(info, '更新')).changeId;
  };
  try {
    const snapshot = write({ allowManuscriptWrite: isManuscript && ctx.allowManuscriptWrite, onBeforeWrite });
    const { existedBefore } = snapshot;
    return finishBookWrite(ctx, snapshot, summary, defaultSummary(snapshot, verb), { existedBefore }, stagedId);
  } catch (error) {
    const staged = stagedId;
    if (staged) followUp('withdrawing the record of a failed write', () => ctx.abortWriteCheckpoint(staged));
    throw error;
  }
}

export type InBook = ToolExecutionContext & { adapter: VaultBookAdapter };

const textNow = ({ adapter }: InBook, relPath: string) => adapter.readCurrentFileForConflictCheck(relPath) ?? '';

/** For files that the model reads by a tool of their own. */
export const noteRead = (ctx: InBook, relPath: string) => ctx.textsRead.set(relPath, textNow(ctx, relPath));

/** The writer may have gone on with a file since the model read it, and would lose that if all of it was replaced. */
export function assertStillAsRead(ctx: InBook, relPath: string, now = textNow(ctx, relPath)): void {
  if ((ctx.textsRead.get(relPath) ?? now) === now) return;
  throw new SandboxError(
    'CHANGED_SINCE_READ',
    `${relPath} 没有写入：此前只附上了一部分，或读取之后又有改动。请重新读取，保留作者写的内容后再修改`,
  );
}

/** A file that the writer has renamed would be there twice. The model is told once, and may then make it anew. */
export function assertNotGone({ textsRead }: InBook, { relPath, existedBefore }: BeforeWriteInfo): void {
  if (existedBefore || !textsRead.delete(relPath)) return;
  throw new SandboxError(
    'GONE_SINCE_READ',
    `${relPath} 在读取之后被作者改名或删除了，没有写入。请先查看现在的文件清单；确实要重新建立时再写一次`,
  );
}

/**
 * A model that means to make a new note may write over one that it does not know of: the book has many notes, or the
 * writer has made this one since the question.
 */
export function assertHeardOf(ctx: InBook, { relPath, existedBefore }: BeforeWriteInfo): void {
  const { adapter, textsRead, begunAt } = ctx;
  const isNote = relPath.includes('/') && !isChapter(relPath);
  if (!existedBefore || !isNote || textsRead.has(relPath)) return;
  const { total, materials } = adapter.listFirstMaterials(MAX_LISTED_MATERIALS);
  const isListed = total === materials.length || materials.some(({ path }) => path === relPath);
  const isNewer = statSync(join(adapter.bookRoot, relPath)).mtimeMs > begunAt;
  if (isListed && !isNewer) return;
  throw new SandboxError('EXISTS_UNREAD', `${relPath} 已经存在，没有写入。请先读取，保留作者写的内容后再修改`);
}

const isChapter = (relPath: string) => relPath.startsWith(`${MANUSCRIPT_DIR_NAME}/`);

const defaultSummary = ({ existedBefore, relPath }: BeforeWriteInfo, verb: string) =>
  `${existedBefore ? verb : '新建'} ${relPath}`;

/**
 * Records a finished write. When that fails, an announced write still counts, because the next start finds out about
 * it; one that nobody knows of fails.
 */
export function finishBookWrite<Extra extends object>(
  ctx: ToolExecutionContext,
  snapshot: WriteSnapshot,
  summary: unknown,
  fallbackSummary: string,
  extra: Extra,
  stagedId?: string,
): BookWriteResult & Extra {
  const { relPath, beforeContent, addedLines, removedLines } = snapshot;
  const known = ctx.textsRead.get(relPath) ?? beforeContent;
  if (known === beforeContent) ctx.textsRead.set(relPath, snapshot.afterContent);
  let recorded: Pick<BookWriteResult, 'changeId' | 'checkpointCommitFailed' | 'warning'>;
  try {
    const { changeId } = ctx.onWriteSnapshot(snapshot, trimmed(summary) || fallbackSummary, stagedId);
    recorded = { changeId };
  } catch (error) {
    if (!stagedId) throw error;
    recorded = {
      changeId: stagedId,
      checkpointCommitFailed: true,
      warning: '文件已写入且写前快照与暂存撤回记录已保留，但最终账本确认写入失败，重启后将自动对账。',
    };
  }
  return { ok: true, ...recorded, relPath, addedLines, removedLines, ...extra };
}

/**
 * An agent that stays between turns may go on after the writer has stopped it. No answer would show what it changes, so
 * it could not be taken back.
 */
export function assertTurnGoesOn(ctx: ToolExecutionContext, isManuscript = false): void {
  if (ctx.isTurnActive()) return;
  throw isManuscript
    ? new SandboxError('FORBIDDEN_MANUSCRIPT_WRITE', '当前没有活跃的创作助手回合，已拒绝写入正文目录')
    : new SandboxError('NO_ACTIVE_TURN', '当前没有活跃的创作助手回合，已拒绝修改作品');
}

function keepOldText(
  { adapter, recordManuscriptSnapshot }: InBook,
  chapter: { relPath: string; content: string },
): void {
  try {
    recordManuscriptSnapshot({ bookRoot: adapter.bookRoot, ...chapter });
  } catch (error) {
    throw new SandboxError(
      'TIME_MACHINE_UNAVAILABLE',
      `时光机写前快照记录失败，已中止改写正文以保护原稿：${(error as Error).message}`,
    );
  }
}
