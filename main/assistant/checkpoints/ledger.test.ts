/*
 * Tries CheckpointLedger on real files: the assistant's changes are recorded, the writer's go to
 * the book without a record, and undo must take back the first without harming the second. A
 * restart is played by calling open again, which builds a new ledger from what lies on disk. Home
 * folder, adapter, active thread and marked list are set anew before each test and read by the
 * helpers when they are called, so a test can swap the adapter or thread halfway. Later tests turn
 * to the ledger file itself: renamed documents, interrupted writes, altered contents, moves, size
 * limits and failed writes.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import type { BoardPatchOp, CanvasPage } from '#shared/records/board';
import type { RenamePair } from '#shared/records/workspace';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { VaultBookAdapter } from '../../book';
import type { WriteSnapshot } from '../../files';
import { CheckpointLedger, type LedgerOptions } from './ledger';
import { moveCheckpointLedger, renameInClosedLedger } from './move';

let home: string;
let adapter: VaultBookAdapter;
let thread: string;
let marked: string[];
/**
 * One key for the whole run: with another key a reopened ledger would find its signature wrong and
 * leave out the records of chapters.
 */
const integrityKey = randomBytes(32);
const CHAPTER = '正文/第1章.md';

beforeEach(() => {
  home = temporaryFolder();
  // Some tests put chapters here with writeFileSync or rename a file into the session folder, and
  // neither call makes a missing folder.
  mkdirSync(join(home, '书', '正文'), { recursive: true });
  mkdirSync(join(home, 'session'));
  adapter = new VaultBookAdapter(join(home, '书'));
  thread = 't1';
  marked = [];
});

const store = {
  // A getter, because home has no value yet when this object is made and changes with each test.
  get sessionDir() {
    return join(home, 'session');
  },
  getActiveThread: () => ({ id: thread }),
  isListed: (id: string) => id !== 'gone',
  // Threads and change ids land in one flat list, threads first, so that a test can compare both
  // at once.
  markFileChangesUndone: (threads: Iterable<string>, changes: ReadonlySet<string>) => {
    marked.push(...threads, ...changes);
  },
} as unknown as LedgerOptions['store'];

const folder = (name = 'ledger') => join(home, name);
const open = (options: Partial<LedgerOptions> = {}) =>
  new CheckpointLedger({ checkpointsDir: folder(), bookRoot: adapter.bookRoot, integrityKey, store, ...options });
const file = () => join(folder(), 'checkpoints.json');
const text = (relPath: string) => readFileSync(join(adapter.bookRoot, relPath), 'utf8');
/**
 * Compares the code of a thrown error alone, whatever its message says.
 */
const code = (reason: string) => expect.objectContaining({ code: reason });

/** Writes as the tools do. */
function write(ledger: CheckpointLedger, relPath: string, content: string): string {
  // Filled by onBeforeWrite, before the file is touched, and then handed to recordCheckpoint, so
  // that the staged record is completed and a write leaves one record, not two. When staging
  // throws, the file stays as it was.
  let staged = '';
  const snapshot = adapter.writeMaterialFile(relPath, content, {
    allowManuscriptWrite: true,
    onBeforeWrite: (info) => {
      staged = ledger.stagePendingCheckpoint(info).changeId;
    },
  });
  return ledger.recordCheckpoint(snapshot, '', staged).changeId;
}

describe('undo', () => {
  test('gives each file its text from before, also after a restart', () => {
    const ledger = open();
    const made = write(ledger, '人物/林海.md', '一');
    const changed = write(ledger, '人物/林海.md', '二');
    const chapter = write(ledger, CHAPTER, '雨夜');
    // Only the second write to the same file counts; the chapter written after it has a path of
    // its own.
    expect(ledger.countLaterActiveChanges(made)).toBe(1);
    expect(() => ledger.undoCheckpoint(made, false, adapter)).toThrow(
      '文件 人物/林海.md 在此之后还有 1 次修改，需确认逆序批量撤回。',
    );

    const again = open();
    expect(again.getCheckpoints()).toEqual(ledger.getCheckpoints());
    // The undo runs while t2 is active, yet the marks go to t1, where both records were made. The
    // ids come newest first, in the order of the undoing.
    thread = 't2';
    expect(again.undoCheckpoint(made, true, adapter)).toEqual({ undoneIds: [changed, made], relPath: '人物/林海.md' });
    expect(marked).toEqual(['t1', 't1', changed, made]);
    // Neither file existed before its first write, so undoing has to delete them; an empty file
    // would not do.
    again.undoCheckpoint(chapter, false, adapter);
    expect([existsSync(join(adapter.bookRoot, '人物/林海.md')), existsSync(join(adapter.bookRoot, CHAPTER))]).toEqual([
      false,
      false,
    ]);
    // A third ledger knows of the undoing only from disk, so the undone state must have been
    // saved.
    expect(() => open().undoCheckpoint(made, true, adapter)).toThrow(code('CHECKPOINT_ALREADY_UNDONE'));
  });

  test('touches nothing that the writer has changed since, and no later change of an undone one', () => {
    const ledger = open();
    const first = write(ledger, '设定/a.md', '一');
    ledger.undoCheckpoint(first, false, adapter);
    const second = write(ledger, '设定/a.md', '二');
    // Even with leave to undo later changes too, an undone record is refused, or the second write
    // would be lost with it.
    expect(() => ledger.undoCheckpoint(first, true, adapter)).toThrow(code('CHECKPOINT_ALREADY_UNDONE'));
    writeFileSync(join(adapter.bookRoot, '设定/a.md'), '二又三');
    expect(() => ledger.undoCheckpoint(second, false, adapter)).toThrow('手动修改或删除');
    expect(text('设定/a.md')).toBe('二又三');
    const third = write(ledger, '设定/a.md', '四');
    // The second change ended with 二, but the third began with the writer's 二又三. Going back
    // through both would drop the writer's text, so the batch is refused, while the third alone
    // can be undone.
    expect(() => ledger.undoCheckpoint(second, true, adapter)).toThrow('快照链不连续');
    ledger.undoCheckpoint(third, false, adapter);
    expect(text('设定/a.md')).toBe('二又三');
    expect(() => ledger.undoCheckpoint('x', true, adapter)).toThrow(code('CHECKPOINT_NOT_FOUND'));
  });

  test('gives the board back also when the writer has looked at another page of it', () => {
    const ledger = open();
    const addPage = (id: string) => {
      const page: CanvasPage = { id, name: id, edgeStyle: 'smooth', frames: [], placements: [], edges: [] };
      const { snapshot } = adapter.patchBoard([{ op: 'upsertPage', page }]);
      return ledger.recordCheckpoint(snapshot, '').changeId;
    };
    const changes = ['暗线', '明线'].map((id) => {
      const change = addPage(id);
      // Not recorded, so it counts as the writer's doing. It alters the board file after each
      // recorded change, and the undo must not take that for a conflict.
      adapter.patchBoard([{ op: 'setActivePage', id }]);
      return change;
    });
    // Undoes both added pages, the later one first, which leaves the page that the board began
    // with.
    ledger.undoCheckpoint(changes[0]!, true, adapter);
    expect(adapter.readBoard().pages).toHaveLength(1);
    const last = addPage('支线');
    adapter.patchBoard([{ op: 'deletePage', id: '支线' }]);
    expect(() => ledger.undoCheckpoint(last, false, adapter)).toThrow('手动修改或删除');
  });

  test('gives single cards back, and leaves alone what the writer has done to the others', () => {
    const ledger = open();
    const record = ({ snapshot }: { snapshot: WriteSnapshot }) => ledger.recordCheckpoint(snapshot, '').changeId;
    const titles = () => Object.fromEntries(adapter.readCards().cards.map(({ id, title }) => [id, title]));
    const made = record(adapter.upsertCard({ id: 'a', title: '助手的卡' }));
    // Cards made without record belong to the writer. All cards share one file, so a comparison of
    // whole texts would see a conflict after each of them.
    for (const id of ['b', 'c']) adapter.upsertCard({ id, title: '作者的卡' });
    record(adapter.upsertCard({ id: 'b', title: '助手改过' }));
    const deleted = record(adapter.deleteCard('c') as { snapshot: WriteSnapshot });
    adapter.upsertCard({ id: 'd', title: '作者的新卡' });

    // Card c returns although d was added after the deletion, and d stays.
    ledger.undoCheckpoint(deleted, false, adapter);
    expect(titles()).toEqual({ a: '助手的卡', b: '助手改过', c: '作者的卡', d: '作者的新卡' });
    // The recorded change to b is later in the same file, so it goes too and b has the writer's
    // title again. The deletion of c is undone already and is passed over.
    ledger.undoCheckpoint(made, true, adapter);
    expect(titles()).toEqual({ b: '作者的卡', c: '作者的卡', d: '作者的新卡' });

    const last = record(adapter.upsertCard({ id: 'd', title: '助手改过' }));
    // Here the writer has changed the very card that the record is about, so undoing would
    // overwrite their title.
    adapter.upsertCard({ id: 'd', title: '作者又改过' });
    expect(() => ledger.undoCheckpoint(last, false, adapter)).toThrow('手动修改或删除');
    expect(titles()).toMatchObject({ d: '作者又改过' });
  });

  describe('of a change to the board', () => {
    type Ops = BoardPatchOp[];
    // The page a new board already has: the cases draw on it without adding it first.
    const pageId = 'page-main';
    const empty = { frames: [], placements: [], edges: [] };
    const place = (id: string, x = 0, on = pageId): BoardPatchOp => {
      return { op: 'upsertPlacement', pageId: on, placement: { id, cardId: id, position: { x, y: 0 } } };
    };
    const remove = (id: string): BoardPatchOp => ({ op: 'deletePlacement', pageId, id });
    const line = (source: string, target: string, label: string): BoardPatchOp => {
      return { op: 'upsertEdge', pageId, edge: { id: `${source}-${target}`, source, target, label } };
    };
    const frame = (title: string, x = 0): BoardPatchOp => {
      const size = { width: 9, height: 9 };
      return { op: 'upsertFrame', pageId, frame: { id: 'f', title, position: { x, y: 0 }, size } };
    };
    const addPage = (id: string): BoardPatchOp => {
      return { op: 'upsertPage', page: { id, name: id, edgeStyle: 'smooth', ...empty } };
    };
    const deletePage = (id: string): BoardPatchOp => ({ op: 'deletePage', id });
    // The board before the assistant's change in each case. It is drawn without a record, so no
    // undo may take any of it away.
    const drawn = [place('a'), place('b'), place('c'), line('a', 'b', '因'), frame('雨'), addPage('暗线')];

    // Records only `change`; `drawn` comes before it and `since` after it, both as the writer's.
    // The undo is handed back uncalled, so that a test can expect it to throw.
    function take(change: Ops, since: Ops) {
      const ledger = open();
      adapter.patchBoard(drawn);
      const { changeId } = ledger.recordCheckpoint(adapter.patchBoard(change).snapshot, '');
      const { board } = adapter.patchBoard(since);
      return { board, undo: () => ledger.undoCheckpoint(changeId, false, adapter) };
    }

    // Each row has the assistant's change, what the writer did since and, where it differs, what
    // must be left of that. The dragged frame needs the last: the writer's op carries the
    // assistant's title 雪 with x 5, and the undo must give back 雨 but keep x 5. Where card a is
    // gone, b returns without the line between them.
    test.each<[string, Ops, Ops, Ops?]>([
      ['a new card', [place('n')], [place('a', 5), remove('c'), line('b', 'a', '果')]],
      ['a deleted card and its line', [remove('b')], [place('a', 5), place('d')]],
      ['a deleted card whose line has lost its other end', [remove('b')], [remove('a')]],
      ['the name of a frame that was dragged since', [frame('雪')], [frame('雪', 5)], [frame('雨', 5)]],
      ['the label of a line', [line('a', 'b', '果')], [place('b', 5), deletePage('暗线')]],
      ['a new page that is shown', [addPage('新'), { op: 'setActivePage', id: '新' }], [place('a', 5)]],
      ['a deleted page', [deletePage('暗线')], [place('a', 5), addPage('明线')]],
      ['a page made anew', [{ op: 'replacePageContent', pageId, name: '新', ...empty }], [place('d')]],
    ])('keeps what the writer has done since: %s', (_, change, since, kept = since) => {
      take(change, since).undo();
      const board = adapter.readBoard();
      // Replaced only after the undo and the reading, which need the old book. The fresh one gets
      // the drawing and the writer's ops as if the assistant had never changed anything; just the
      // time of the update is taken over.
      adapter = new VaultBookAdapter(temporaryFolder());
      expect(board).toEqual({ ...adapter.patchBoard([...drawn, ...kept]).board, updatedAt: board.updatedAt });
    });

    // Undoing these would lose the writer's work or break the board: a line would lose the new
    // card at its end, or, in the last row, no page would be left.
    test.each<[string, Ops, Ops]>([
      ['has dragged the same card', [place('a', 5)], [place('a', 6)]],
      ['has deleted the new card', [place('n')], [remove('n')]],
      ['has drawn a line to the new card', [place('n')], [line('n', 'a', '果')]],
      ['has put a card on the new page', [addPage('新')], [place('d', 0, '新')]],
      ['has deleted all pages but the new one', [addPage('新')], [deletePage(pageId), deletePage('暗线')]],
    ])('is refused when the writer %s', (_, change, since) => {
      const { board, undo } = take(change, since);
      expect(undo).toThrow('手动修改或删除');
      // A refusal must come before anything is written, so the board still equals the one after
      // the writer's ops.
      expect(adapter.readBoard()).toEqual(board);
    });
  });
});

// The same renaming is tried through a ledger in use and through the function for one that is not
// open.
test.each([
  ['open', (pairs: RenamePair[]) => open().renameDocuments(pairs)],
  [
    'closed',
    (pairs: RenamePair[]) => renameInClosedLedger(folder(), { bookRoot: adapter.bookRoot, integrityKey }, pairs),
  ],
])('what was changed can be taken back after its documents were renamed, with the ledger %s', (_, rename) => {
  const SECOND = '正文/第2章.md';
  for (const path of [CHAPTER, SECOND]) writeFileSync(join(adapter.bookRoot, path), `旧 ${path}`);
  const changes = [CHAPTER, SECOND].map((path) => write(open(), path, `新 ${path}`));
  const note = write(open(), '设定/a.md', '一');
  // The chapters swap names, which on disk takes a third name in between.
  const move = (from: string, to: string) => renameSync(join(adapter.bookRoot, from), join(adapter.bookRoot, to));
  move(CHAPTER, '正文/x.md');
  move(SECOND, CHAPTER);
  move('正文/x.md', SECOND);
  // The pairs count all at once. Applied one after another, the first chapter's record would go to
  // 第2章 and then back to 第1章 with the other. The last pair would take a note in among the
  // chapters, and its record keeps the old path.
  rename([
    { from: CHAPTER, to: SECOND },
    { from: SECOND, to: CHAPTER },
    { from: '设定', to: '正文/设定' },
  ]);
  // Opened anew each time, so the new paths must have been saved. The text from before follows its
  // chapter: 第2章 now gets what 第1章 once held.
  for (const change of changes) open().undoCheckpoint(change, false, adapter);
  expect([text(SECOND), text(CHAPTER)]).toEqual([`旧 ${CHAPTER}`, `旧 ${SECOND}`]);
  expect(
    open()
      .getCheckpoints()
      .find(({ changeId }) => changeId === note)?.relPath,
  ).toBe('设定/a.md');
});

describe('a program that ended', () => {
  // Stages a change and lets go of the ledger without recording it, as when the program ends
  // halfway. Whether the write took place is played by the test.
  const announce = (relPath: string, afterContent: string) => {
    const path = join(adapter.bookRoot, relPath);
    const existedBefore = existsSync(path);
    const beforeContent = existedBefore ? readFileSync(path, 'utf8') : '';
    return open().stagePendingCheckpoint({ relPath, existedBefore, beforeContent, afterContent }).changeId;
  };

  // The columns are the text before, the text found at the restart and the records expected then.
  // An unchanged file means that nothing was written, and the record goes; the announced text
  // means the write was done, and its lines are counted; anything else leaves the record pending.
  test.each([
    ['before it wrote', '旧', undefined, []],
    ['before it made a file', undefined, undefined, []],
    ['after it wrote', '旧', '新\n', [{ addedLines: 1, removedLines: 1 }]],
    ['after it made a file', undefined, '新\n', [{ addedLines: 1, removedLines: 0 }]],
    ['and the writer went on typing', '旧', '旧事', [{ pending: true }]],
  ])('%s', (_, before, after, expected) => {
    const path = join(adapter.bookRoot, CHAPTER);
    if (before) writeFileSync(path, before);
    const changeId = announce(CHAPTER, '新\n');
    if (after) writeFileSync(path, after);
    const ledger = open();
    expect(ledger.getCheckpoints()).toMatchObject(expected);
    // Opening once more must find the same, so settling a staged record is saved or comes out
    // alike when repeated.
    expect(open().getCheckpoints()).toEqual(ledger.getCheckpoints());
    const undo = () => ledger.undoCheckpoint(changeId, false, adapter);
    if (after === '新\n') expect(undo().undoneIds).toEqual([changeId]);
    else expect(undo).toThrow(code(after ? 'CHECKPOINT_CONFLICT' : 'CHECKPOINT_NOT_FOUND'));
    // False stands for no file. After an undo or an unfinished write the text from before is
    // expected, or no file if there was none; only the writer's 旧事 stays as typed.
    expect(existsSync(path) && text(CHAPTER)).toBe(after === '旧事' ? after : (before ?? false));
  });
});

describe('the file', () => {
  // Leaves the old signature in place. The changed layout alone does no harm, as the signature
  // covers the compact text of the parsed items.
  const tamper = (change: (ledger: { items: Record<string, unknown>[]; hmac: string }) => void) => {
    const ledger = JSON.parse(readFileSync(file(), 'utf8'));
    change(ledger);
    writeFileSync(file(), JSON.stringify(ledger));
  };

  test('gives no chapter to records that somebody else has put there, and is copied before it is replaced', () => {
    const ledger = open();
    write(ledger, '设定/a.md', '一');
    write(ledger, CHAPTER, '一');
    tamper(({ items }) => Object.assign(items[1]!, { beforeContent: '别人的字' }));
    const again = open();
    // One altered item spoils the signature for the whole file, but only records of chapters
    // depend on it, so the note's record remains.
    expect(again.getCheckpoints().map(({ relPath }) => relPath)).toEqual(['设定/a.md']);
    // Opening alone makes no copy; that happens with the next write, which would otherwise destroy
    // what was left out.
    expect(readdirSync(folder())).toEqual(['checkpoints.json']);
    write(again, '设定/b.md', '一');
    expect(readdirSync(folder()).filter((name) => name.includes('.bad-'))).toHaveLength(1);

    writeFileSync(file(), 'no JSON');
    write(open(), '设定/c.md', '一');
    expect(readdirSync(folder()).filter((name) => name.includes('.bad-'))).toHaveLength(2);
  });

  test('of another book is not this book’s', () => {
    // It has to be a chapter, since a note's record would be read without a good signature. The
    // signature includes the book's path, so it fails for 乙.
    write(open(), CHAPTER, '一');
    mkdirSync(join(home, '乙'));
    expect(open({ bookRoot: join(home, '乙') }).getCheckpoints()).toEqual([]);
  });

  test('follows the book, also to where another book has left one', () => {
    const changeId = write(open(), CHAPTER, '一');
    const from = { checkpointsDir: folder(), bookRoot: adapter.bookRoot };
    const to = { checkpointsDir: folder('new'), bookRoot: join(home, '新') };
    mkdirSync(to.checkpointsDir);
    writeFileSync(join(to.checkpointsDir, 'checkpoints.json'), '{}');
    renameSync(from.bookRoot, to.bookRoot);
    moveCheckpointLedger(from, to, integrityKey);
    expect(readdirSync(home).filter((name) => name.startsWith('new_'))).toHaveLength(1);
    adapter = new VaultBookAdapter(to.bookRoot);
    // A chapter's record is read only when signed for this very path, so the move must have signed
    // the ledger again for the new one.
    expect(open(to).undoCheckpoint(changeId, false, adapter).undoneIds).toEqual([changeId]);
  });

  test('of earlier versions is taken over, without chapters and deleted threads', () => {
    const ledger = open();
    for (const relPath of ['设定/a.md', CHAPTER, '设定/b.md']) write(ledger, relPath, '一');
    // The third record, of 设定/b.md, now belongs to a thread that the store doesn't list.
    tamper(({ items }) => Object.assign(items[2]!, { threadId: 'gone' }));
    renameSync(file(), join(store.sessionDir, 'checkpoints.json'));
    expect(open().getCheckpoints()).toMatchObject([{ relPath: '设定/a.md' }]);
    // Opening has already written the taken-over records to the ledger's own folder, before any
    // new change.
    expect(existsSync(file())).toBe(true);
  });

  test('keeps the newest 60 writes, and fewer when they are long', () => {
    const ledger = open();
    const add = (afterContent: string, relPath = '设定/a.md') =>
      ledger.stagePendingCheckpoint({ relPath, existedBefore: false, beforeContent: '', afterContent });
    // Stages 0 to 60, which is one too many, so 0 is dropped and 1 to 60 stay.
    for (let i = 0; i < 61; i++) add(`${i}`);
    expect(ledger.getCheckpoints().map(({ afterContent }) => afterContent)).toEqual(
      Array.from({ length: 60 }, (_, i) => `${i + 1}`),
    );
    add('a'.repeat(3_000_000));
    expect(ledger.getCheckpoints()).toHaveLength(60);
    // The limit is 4,000,000 characters for one file. The first long text fits with the 59 short
    // ones; the second brings the sum to 6,000,000, and all but the newest go.
    add('a'.repeat(3_000_000));
    expect(ledger.getCheckpoints()).toHaveLength(1);
    // Too long by itself, but the last record of a file is kept whatever its length.
    add('a'.repeat(5_000_000));
    expect(ledger.getCheckpoints()).toHaveLength(1);
    add('别的', '设定/b.md');
    // Lengths are summed for each file apart, so this displaces the older record of 设定/a.md and
    // not the one of 设定/b.md.
    add('a'.repeat(5_000_000));
    expect(ledger.getCheckpoints().map(({ relPath }) => relPath)).toEqual(['设定/b.md', '设定/a.md']);
  });

  test('that cannot be written changes nothing', () => {
    const ledger = open();
    const changeId = write(ledger, '设定/a.md', '一');
    rmSync(folder(), { recursive: true });
    // A plain file where the folder should be makes every write of the ledger fail.
    writeFileSync(folder(), '');
    expect(() => write(ledger, '设定/a.md', '二')).toThrow();
    expect([text('设定/a.md'), ledger.getCheckpoints().length]).toEqual(['一', 1]);
    expect(() => ledger.undoCheckpoint(changeId, false, adapter)).toThrow();
    expect(text('设定/a.md')).toBe('一');
    rmSync(folder());
    // Works once the way is free, so the failed attempt can't have left the record marked as
    // undone in memory.
    ledger.undoCheckpoint(changeId, false, adapter);
    expect(existsSync(join(adapter.bookRoot, '设定/a.md'))).toBe(false);
  });
});
