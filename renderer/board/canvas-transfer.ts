import type { ClipboardEvent, DragEvent, MouseEvent } from 'react';
import { OUTLINE_DIR_NAME } from '#shared/book-folder';
import { stripDocExtension } from '#shared/document-file';
import type { BoardPosition, CardPlacement } from '#shared/records/board';
import { MAX_SPARKLINE_POINTS } from '#shared/records/cards';
import { isPlainObject } from '#shared/values';
import { FILE_DND_MIME, type FileDragPayload } from '../books/tree/file-drag';
import { useBoardStore } from '../state/board-store';
import { api } from '../state/bridge';
import { CARD_DND_MIME, useCardStore } from '../state/card-store';
import { flashStatus } from '../state/overlay-store';
import { samePathHere, toWorkspaceRelPath } from '../state/workspace-path';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { isSameLoadedBookRoot, shownPage, useStorylineCanvasState } from './canvas-state';
import { createCardAt, placeExistingCardAt } from './card-actions';
import { extractDocSummarySnippet } from './doc-summary';
import { showNewItem } from './focus-requests';
import { centreOf, STICKY_CARD_SIZE } from './geometry';
import { cardsOfOutline, layOutOutline } from './outline-import';
import {
  buildExportedStorylineCard,
  buildMarkdownFromStorylineSelection,
  type StorylineSelection,
} from './storyline-export';

/** What comes onto the canvas from elsewhere, and what leaves it as a card. */

const canvas = useStorylineCanvasState;

/** A place in the window, on the board. */
const onBoard = ({ clientX: x, clientY: y }: MouseEvent) => canvas.getState().flow!.screenToFlowPosition({ x, y });

/** Makes a card where the bare canvas was pressed twice. */
export function handlePaneDoubleClick(event: MouseEvent): void {
  if ((event.target as Element).matches('.react-flow__pane')) void createCardAt(onBoard(event));
}

export function handleDragOver(event: DragEvent): void {
  if (![CARD_DND_MIME, FILE_DND_MIME].some((type) => event.dataTransfer.types.includes(type))) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = 'copy';
}

/** Takes a card of the card box, or a document of this book, which becomes a new card. */
export function handleDrop(event: DragEvent): void {
  const card = event.dataTransfer.getData(CARD_DND_MIME);
  const file = event.dataTransfer.getData(FILE_DND_MIME);
  if (!card && !file) return;
  event.preventDefault();
  const point = onBoard(event);
  if (file && !card) return void dropFile(readPayload(file), point);
  placeCard(card, point);
}

/** Places a card that was copied in the card box in the middle of the view, or below what lies there. */
export function handlePaste(event: ClipboardEvent): void {
  const card = event.clipboardData.getData(CARD_DND_MIME);
  const page = shownPage();
  if (!card || !page || (event.target as Element).matches('input, textarea')) return;
  event.preventDefault();
  const view = event.currentTarget.querySelector('.canvas')!.getBoundingClientRect();
  const middle = { x: view.left + view.width / 2, y: view.top + view.height / 2 };
  const { x, y } = canvas.getState().flow!.screenToFlowPosition(middle);
  const { width, height } = STICKY_CARD_SIZE;
  const point = { x: x - width / 2, y: y - height / 2 };
  const isTaken = (placement: CardPlacement) => {
    const other = centreOf(placement);
    return Math.abs(other.x - x) < width && Math.abs(other.y - point.y - height / 2) < height;
  };
  while (page.placements.some(isTaken)) point.y += 24;
  placeCard(card, point);
}

function placeCard(payload: string, point: BoardPosition): void {
  const { cardId, id } = readPayload(payload) as { cardId?: string; id?: string };
  const known = useCardStore.getState().cards.find((each) => each.id === (cardId ?? id));
  if (known) placeExistingCardAt(known.id, point);
}

function readPayload(json: string): Record<string, unknown> {
  try {
    const payload: unknown = JSON.parse(json);
    return isPlainObject(payload) ? payload : {};
  } catch {
    return {};
  }
}

async function dropFile(payload: Partial<FileDragPayload>, point: { x: number; y: number }): Promise<void> {
  const { bookRoot, bookRelPath, name } = payload;
  const state = useWorkspaceStore.getState();
  const book = activeBook(state);
  if (!book || typeof bookRelPath !== 'string' || typeof name !== 'string' || !/\.md$/i.test(bookRelPath)) return;
  // The tree also shows the documents of other books, and so does the main window beside the board's own. Their paths may
  // be the same as here.
  if (!samePathHere(bookRoot, book.bookRoot)) return;
  const page = shownPage();
  let content = useBoardStore.getState().summariesByRelPath[bookRelPath]?.trim();
  if (!content) {
    const relPath = toWorkspaceRelPath(book, state.snapshot?.mode, bookRelPath);
    const answer = await api.file.read(relPath, state.snapshot?.workspaceRoot);
    content = answer.ok ? extractDocSummarySnippet(answer.data.content) : '';
  }
  if (!isSameLoadedBookRoot(book.bookRoot)) return;
  const origin = { kind: 'doc-whole' as const, relPath: bookRelPath };
  await createCardAt(point, { title: stripDocExtension(name), content, color: 'yellow', origin }, page);
}

/** Sums up the given cards, or the whole page, in a new card of the card box. */
export async function handleExportToCard(selectedPlacementIds?: readonly string[]): Promise<void> {
  const { bookRoot, upsertCard } = useCardStore.getState();
  const input = exported(buildExportedStorylineCard, selectedPlacementIds);
  if (!input) return;
  if (input.origin.nodeIds.length > MAX_SPARKLINE_POINTS) {
    return flashStatus(`一次最多汇总 ${MAX_SPARKLINE_POINTS} 张卡片，请框选其中一部分`);
  }
  const card = await upsertCard(input);
  if (!isSameLoadedBookRoot(bookRoot!)) return;
  if (!card) return flashStatus('导出故事线卡片失败');
  flashStatus(`已导出为新卡片「${card.title}」并存入卡片盒，可在总纲画布拖入串联`);
}

/** Asks for the document that is to be made of the given cards, in the order of the story. */
export function handleExportToMd(selectedPlacementIds: readonly string[]): void {
  const exportDocTarget = exported(buildMarkdownFromStorylineSelection, selectedPlacementIds);
  if (exportDocTarget) canvas.setState({ exportDocTarget });
}

export function handleExportSingleCardToMd(cardId: string): void {
  const card = useCardStore.getState().cards.find(({ id }) => id === cardId);
  if (card) canvas.setState({ exportDocTarget: { cardId, title: card.title, content: card.content } });
}

/** Builds something of the given cards, or of the whole page. Tells the writer when there are none. */
function exported<T>(build: (selection: StorylineSelection) => T | null, selectedPlacementIds?: readonly string[]) {
  const page = shownPage();
  const cardsById = new Map(useCardStore.getState().cards.map((card) => [card.id, card]));
  const built = page ? build({ page, cardsById, selectedPlacementIds }) : null;
  if (!built) flashStatus('当前没有可导出的故事线卡片');
  return built;
}

/** Lays out the documents of the book's outline as a row of cards. */
export async function handleImportFromOutline(): Promise<void> {
  if (canvas.getState().importingOutline) return;
  canvas.setState({ importingOutline: true });
  try {
    await importOutline();
  } finally {
    canvas.setState({ importingOutline: false });
  }
}

async function importOutline(): Promise<void> {
  const { bookId, bookRoot, mergeOutlinePresetData, patchBoard } = useBoardStore.getState();
  const { pageId } = canvas.getState();
  if (!bookId || !bookRoot) return;
  const isStillValid = () => isSameLoadedBookRoot(bookRoot);

  const answer = await api.board.getOutlinePresetData({ bookId, bookRoot, sourceDir: OUTLINE_DIR_NAME });
  if (!isStillValid()) return;
  if (!answer.ok) return flashStatus(`读取大纲目录失败：${answer.error}`);
  // A new book has only empty folders there.
  if (Object.keys(answer.data.summariesByRelPath).length === 0) {
    return flashStatus('当前作品「大纲/」目录下暂无文档');
  }
  mergeOutlinePresetData(bookRoot, answer.data);

  const { cards: existing, upsertCard } = useCardStore.getState();
  const cards = await cardsOfOutline(answer.data, existing, upsertCard, isStillValid);
  // What was done to the page meanwhile stays: the row goes below it, and only what is new is sent.
  const page = useBoardStore.getState().board?.pages.find(({ id }) => id === pageId);
  if (!cards?.length || !page) return;
  const { frames, placements, edges } = layOutOutline(cards, page);
  void patchBoard([
    ...frames.map((frame) => ({ op: 'upsertFrame' as const, pageId, frame })),
    ...placements.map((placement) => ({ op: 'upsertPlacement' as const, pageId, placement })),
    ...edges.map((edge) => ({ op: 'upsertEdge' as const, pageId, edge })),
  ]);
  const [first] = placements;
  showNewItem(first!.id, first!.position, STICKY_CARD_SIZE);
  flashStatus(`已从大纲导入 ${placements.length} 张卡片并串联`);
}
