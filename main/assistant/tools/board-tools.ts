/*
 * Lets the model read and change a book's story board and cards through the book's adapter, and
 * tells it what came of each change. Reading leaves a note of what the model has seen, and writes
 * that could undo the writer's own work are checked against that note first. A change yields a
 * snapshot, which goes to finishBookWrite together with the result. Board writes also compare the
 * request with the board as it came out, so that edges that were not kept, and cards or documents
 * that can't be found, come back as warnings and not as failures.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isBookCardColor } from '#shared/card-color';
import { splitPath } from '#shared/document-file';
import type { BoardDocument, BoardPatchOp, CanvasPage, StoryEdge } from '#shared/records/board';
import type { BookCard, CardInput } from '#shared/records/cards';
import { booleanOnly } from '#shared/values';
import { attempt } from '../../attempt';
import { BOARD_REL_PATH, type VaultBookAdapter } from '../../book';
import { messageOf } from '../../errors';
import { isStrictlyInside, realPath } from '../../files';
import { type Args, clamped, givenText, proseOf, required, type Tool, textList, trimmed } from './arguments';
import { changesBook, inBook } from './book-tools';
import { assertStillAsRead, finishBookWrite, type InBook, noteRead } from './writes';

/** The story board and the card box. */
export const BOARD_TOOLS: Record<string, Tool> = {
  board_read: inBook((ctx) => {
    const board = ctx.adapter.readBoard();
    noteRead(ctx, BOARD_REL_PATH);
    return board;
  }),
  board_write: changesBook((ctx, { board, summary }) => {
    assertStillAsRead(ctx, BOARD_REL_PATH);
    const snapshot = ctx.adapter.writeBoard(board);
    // Read back, not taken from the input, because the warnings are about what was kept: an edge
    // of the input that is absent here is reported as not drawn.
    const written = ctx.adapter.readBoard();
    const { pages = [] } = board as Partial<BoardDocument>;
    const warnings = [...lostEdges(pages, written), ...collectBoardLinkedWarnings(ctx.adapter, written)];
    return finishBookWrite(ctx, snapshot, summary, '更新故事看板配置', { warnings });
  }),
  board_patch: changesBook((ctx, { ops, summary }) => {
    const operations = Array.isArray(ops) ? (ops as BoardPatchOp[]) : [];
    const before = ctx.adapter.readBoard();
    // Operations on a single placement, frame or edge pass without this check. One operation on a
    // whole page puts the entire batch under it.
    if (operations.some((operation) => concernsWholePage(before, operation))) assertStillAsRead(ctx, BOARD_REL_PATH);
    // Has to look at the board from before the patch. Afterwards the id of a deletion that worked
    // would be gone too, and would be reported as in vain.
    const vain = vainDeletions(before, operations);
    const { board, snapshot } = patchBoard(ctx.adapter, operations);
    const lost = lostEdges(operations, board);
    const warnings = [...vain, ...lost, ...collectBoardLinkedWarnings(ctx.adapter, board)];
    return finishBookWrite(ctx, snapshot, summary, '增量更新故事看板', { warnings });
  }),

  card_list: inBook((ctx, args) => {
    const color = isBookCardColor(args.color) ? args.color : undefined;
    const tag = trimmed(args.tag).toLowerCase();
    // The query is one piece of text, not a list of words: "red door" finds only cards where the
    // two stand together. A tag, in contrast, must match as a whole.
    const query = trimmed(args.query).toLowerCase();
    const found = ctx.adapter
      .readCards()
      .cards.filter(
        (card) =>
          (!color || card.color === color) &&
          (!tag || card.tags.some((each) => each.toLowerCase() === tag)) &&
          (!query || `${card.title}\n${card.content}\n${card.tags.join(' ')}`.toLowerCase().includes(query)),
      );
    // Without a limit at most 50 cards come back; 500 is lowered to 200, and 0 is raised to 1.
    // `total` still counts all matches, so the model can tell that some were left out.
    const cards = found.slice(0, clamped(args.limit, 1, 200, 50));
    // Only the cards that are sent count as read. The model has not seen the words of those beyond
    // the limit.
    for (const card of cards) noteCard(ctx, card);
    return { total: found.length, cards };
  }),
  card_read: inBook((ctx, args) => {
    const card = findCard(ctx.adapter, args);
    noteCard(ctx, card);
    return card;
  }),
  card_create: changesBook((ctx, args) => {
    const title = required(args.title, '卡片标题不能为空');
    const made = { title, ...cardFields(args), origin: { kind: 'manual' } as const };
    const { card, snapshot } = ctx.adapter.upsertCard(made);
    noteCard(ctx, card);
    return finishBookWrite(ctx, snapshot, args.summary, `新建卡片 · ${card.title}`, { card });
  }),
  card_update: changesBook((ctx, args) => {
    const changes = { id: cardId(args), title: givenText(args.title), ...cardFields(args) };
    assertCardAsRead(ctx, changes.id);
    const { card, snapshot } = ctx.adapter.upsertCard({ ...changes, mustExist: true });
    // Replaces the noted words with the new ones, so that a further update is compared with this
    // result and not with the text from before it.
    noteCard(ctx, card);
    return finishBookWrite(ctx, snapshot, args.summary, `更新卡片 · ${card.title}`, { card });
  }),
  card_delete: changesBook((ctx, args) => {
    const id = cardId(args);
    assertCardAsRead(ctx, id);
    const done = ctx.adapter.deleteCard(id);
    if (!done.deleted) throw noSuchCard(id);
    return finishBookWrite(ctx, done.snapshot, args.summary, `删除卡片 · ${id}`, { deleted: true, id });
  }),
};

const OPERATION_FORM = [
  '每项写作 {"op":"upsertPlacement","placement":{"id":"…","cardId":"card-…","position":{"x":280,"y":0}}}',
  '连线写作 {"op":"upsertEdge","edge":{"id":"…","source":"…","target":"…"}}，两端是 placement 的 id',
  '页面、画框则为 page、frame，字段同 board_read',
  '删除写作 {"op":"deletePlacement","id":"…"}。',
].join('；');

/** Nothing tells a model what an operation looks like, until one of its own is refused. */
function patchBoard(adapter: VaultBookAdapter, operations: BoardPatchOp[]) {
  try {
    return adapter.patchBoard(operations);
  } catch (error) {
    // Only errors about the form of an operation get the examples: those whose message ends in
    // "patch operation" or begins with "pages[". The same error object is thrown on, so its class
    // and other fields stay as they were.
    if (error instanceof Error && /patch operation$|^pages\[/.test(error.message))
      error.message += `。${OPERATION_FORM}`;
    throw error;
  }
}

/** Whether it replaces or deletes all that lies on a page, also what the writer has put there since. */
function concernsWholePage({ pages }: BoardDocument, operation: unknown): boolean {
  // Object() turns null or undefined into an empty object, so a malformed operation can be taken
  // apart here without throwing, and goes on to the adapter.
  const { op, page } = Object(operation) as { op?: unknown; page?: { id?: unknown } };
  // A page with a new id replaces nothing, so adding one needs no earlier read.
  if (op === 'upsertPage') return pages.some(({ id }) => id === page?.id);
  return op === 'replacePageContent' || op === 'deletePage';
}

/** Deletions of what the board doesn't have. Models name the card, or give the id under another name. */
function vainDeletions({ pages }: BoardDocument, operations: readonly BoardPatchOp[]): string[] {
  const records = pages.flatMap((page) => [page, ...page.placements, ...page.frames, ...page.edges]);
  // Holds the ids of what lies on the board, not those of the cards shown there. Deleting a
  // placement by "card-1" is therefore reported, unless something on the board has that very id.
  const known = new Set<unknown>(records.map(({ id }) => id));
  return operations.flatMap((operation) => {
    const { op, id } = Object(operation) as { op?: unknown; id?: unknown };
    if (!/^delete(Page|Placement|Frame|Edge)$/.test(String(op)) || known.has(id)) return [];
    return `${op} 什么也没有删除：${id ? `白板上没有 id 为 ${id} 的内容` : `缺少 id，应写作 {"op":"${op}","id":"…"}`}`;
  });
}

/**
 * The places where edges may sit, in an operation or in a page of a whole board. lostEdges takes
 * the first one that is filled, so empty fields beside it do no harm.
 */
type GivenEdges = Partial<{ edge: StoryEdge; page: CanvasPage; edges: StoryEdge[] }>;

/** A line is not drawn when an end of it is no placement. Models name the cards there. */
function lostEdges(given: readonly object[], { pages }: BoardDocument): string[] {
  // Not by their ids: models number the lines of each page anew.
  const drawn = new Set(pages.flatMap(({ edges }) => edges.map(({ source, target }) => `${source} ${target}`)));
  // Models also send the fields of other operations, without a value.
  const edges = given.flatMap((change: GivenEdges) => change.edge || change.page?.edges || change.edges || []);
  // If the board has only the edge "p1 p2", a given edge from card-1 to p2 makes the key "card-1
  // p2", which is not found and gets a warning. Direction counts: "p2 p1" is another key.
  return edges.flatMap(({ id, source, target }) =>
    drawn.has(`${source} ${target}`) ? [] : `连线 ${id} 没有画上：${source} 与 ${target} 须是同一页上 placement 的 id`,
  );
}

const cardId = ({ id }: Args) => required(id, '缺少卡片 id');
const noSuchCard = (id: string) => new Error(`找不到指定卡片: ${id}`);

function findCard(adapter: VaultBookAdapter, args: Args) {
  const id = cardId(args);
  const card = adapter.readCards().cards.find((each) => each.id === id);
  if (!card) throw noSuchCard(id);
  return card;
}

/**
 * Cards share the textsRead map with documents, which are kept there by path. The word in front
 * sets the two kinds of key apart.
 */
const knownAs = (id: string) => `卡片 ${id}`;
/**
 * Color and pinning are left out, so a card that was only recolored or pinned still counts as
 * read. JSON keeps the borders between the fields: moving a word from the title to the content
 * changes the result.
 */
const wordsOn = ({ title, content, tags }: BookCard) => JSON.stringify([title, content, tags]);

const noteCard = ({ textsRead }: InBook, card: BookCard) => textsRead.set(knownAs(card.id), wordsOn(card));

/** The writer may have gone on with a card since the model read it, as with a document. */
function assertCardAsRead(ctx: InBook, id: string): void {
  // A missing card passes here without an error. card_update then relies on `mustExist`, and
  // card_delete on `deleted`, to notice it.
  const card = ctx.adapter.readCards().cards.find((each) => each.id === id);
  if (card) assertStillAsRead(ctx, knownAs(id), wordsOn(card));
}

/** The fields that were given with the right type. The others keep their value, or get their default. */
const cardFields = ({ content, color, tags, pinnedTop }: Args): Partial<CardInput> => ({
  content: typeof content === 'string' ? proseOf(content) : undefined,
  color: isBookCardColor(color) ? color : undefined,
  tags: textList(tags),
  pinnedTop: booleanOnly(pinnedTop),
});

/**
 * What the board names but the book doesn't have: cards, and the documents from which cards were made. Never fails,
 * because the board is written already and must still be recorded.
 */
function collectBoardLinkedWarnings(adapter: VaultBookAdapter, board: BoardDocument): string[] {
  let cards: Map<string, BookCard>;
  try {
    cards = new Map(adapter.readCards().cards.map((card) => [card.id, card]));
  } catch (error) {
    // Without the cards no placement can be judged, so the reason of the failure stands as the
    // only warning.
    return [messageOf(error as Error)];
  }
  const warnings: string[] = [];
  // A set, because several cards may come from one document, which is then checked and reported
  // once.
  const linked = new Set<string>();
  for (const { id, cardId } of board.pages.flatMap(({ placements }) => placements)) {
    const card = cards.get(cardId);
    if (!card) warnings.push(`画布节点 ${id} 引用的卡片不存在: ${cardId}`);
    else if ('relPath' in card.origin) linked.add(card.origin.relPath);
  }
  return [...warnings, ...[...linked].flatMap((path) => linkWarning(adapter.bookRoot, path) ?? [])];
}

function linkWarning(bookRoot: string, storedPath: string): string | undefined {
  // Windows separators are evened out before the path is split: "notes\a.md" is looked up as
  // "notes/a.md".
  const path = storedPath.replaceAll('\\', '/').trim();
  if (!path || path.includes('..')) return `linkedRelPath 格式不合法: ${storedPath}`;
  const target = join(bookRoot, ...splitPath(path));
  if (!existsSync(target)) return `linkedRelPath 指向的文件暂不存在: ${path}`;
  const real = attempt(() => realPath(target));
  if (!real) return `linkedRelPath 无法解析: ${path}`;
  // Compares the resolved path, because a link within the book may lead out of it even when the
  // stored path has no "..".
  return isStrictlyInside(bookRoot, real) ? undefined : `linkedRelPath 越界: ${path}`;
}
