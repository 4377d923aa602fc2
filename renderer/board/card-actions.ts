import type { BoardPatchOp, BoardPosition, CanvasPage, CardPlacement } from '#shared/records/board';
import type { BookCard, BookCardColor } from '#shared/records/cards';
import { PIN_LIMIT_MESSAGE } from '../cards/pin-card';
import { useBoardStore } from '../state/board-store';
import { draftOf } from '../state/card-draft';
import { useCardStore } from '../state/card-store';
import { flashStatus } from '../state/overlay-store';
import { isSameLoadedBookRoot, shownPage, useStorylineCanvasState } from './canvas-state';
import { showNewItem } from './focus-requests';
import { createUniqueBoardItemId, rounded, STICKY_CARD_SIZE } from './geometry';

/** What one does with the cards on the shown page. Removing a card from the board leaves it in the card box. */

const canvas = useStorylineCanvasState;
const patchBoard = (ops: BoardPatchOp[]) => useBoardStore.getState().patchBoard(ops);

/** Makes a card and places it. An empty one is opened to write in it. */
export async function createCardAt(
  point: BoardPosition,
  extra: Partial<Pick<BookCard, 'title' | 'content' | 'color' | 'origin'>> = {},
  page = shownPage(),
): Promise<void> {
  const { bookRoot } = useBoardStore.getState();
  if (!page || !bookRoot) return;
  const { title = `新剧情卡 ${page.placements.length + 1}`, content = '', color = 'yellow' } = extra;
  const { origin = { kind: 'manual' } } = extra;
  const card = await useCardStore.getState().upsertCard({ title, content, color, origin });
  if (!isSameLoadedBookRoot(bookRoot)) return;
  if (!card) return flashStatus('创建卡片失败，请稍后重试');
  const startInlineEdit = origin.kind === 'manual' && content === '';
  placeExistingCardAt(card.id, point, { pageId: page.id, startInlineEdit });
}

/** Places a card of the card box. A page may show a card several times. */
export function placeExistingCardAt(
  cardId: string,
  point: BoardPosition,
  { pageId = canvas.getState().pageId, startInlineEdit = false } = {},
): void {
  const page = useBoardStore.getState().board?.pages.find(({ id }) => id === pageId);
  const id = createUniqueBoardItemId('pl', page?.placements ?? []);
  const placement: CardPlacement = { id, cardId, position: rounded(point), size: STICKY_CARD_SIZE };
  void patchBoard([{ op: 'upsertPlacement', pageId, placement }]);
  if (pageId !== canvas.getState().pageId) return;
  canvas.setState({
    editingFrameId: null,
    editingEdgeId: null,
    ...(startInlineEdit && { inlineEditPlacementId: id }),
  });
  showNewItem(id, point, STICKY_CARD_SIZE);
}

export const handleRemovePlacement = (id: string): void => removePlacements([id]);

/** Removes several cards at once, without an argument the selected ones. */
export function handleRemoveSelectedPlacements(ids = canvas.getState().selectedPlacementIds): void {
  const count = new Set(ids).size;
  if (count === 0) return;
  removePlacements(ids);
  flashStatus(`已从画布移除 ${count} 张卡片（卡片盒原件保留）`);
}

function removePlacements(ids: readonly string[]): void {
  const { pageId, selectedPlacementIds } = canvas.getState();
  canvas.setState({
    inlineEditPlacementId: null,
    selectedPlacementIds: selectedPlacementIds.filter((id) => !ids.includes(id)),
  });
  void patchBoard(ids.map((id) => ({ op: 'deletePlacement', pageId, id })));
}

export function handleResizeCardEnd(id: string, width: number, height: number, x: number, y: number): void {
  const page = shownPage();
  const placement = page?.placements.find((each) => each.id === id);
  if (!placement) return;
  const resized = { ...placement, position: { x, y }, size: { width, height } };
  void patchBoard([{ op: 'upsertPlacement', pageId: page!.id, placement: resized }]);
}

/** Replaces everything on the shown page, for changes that are not about single items. */
export function updatePageContent(transform: (page: CanvasPage) => CanvasPage): void {
  const page = shownPage();
  if (!page) return;
  const { id: pageId, ...content } = transform(page);
  void patchBoard([{ op: 'replacePageContent', pageId, ...content }]);
}

const PIN_MESSAGES = {
  limit: PIN_LIMIT_MESSAGE,
  pinned: '已钉为编辑区悬浮便签',
  unpinned: '已取消悬浮便签置顶',
};

export const handlePinCard = (cardId: string): void =>
  flashStatus(PIN_MESSAGES[useCardStore.getState().toggleFloatingCard(cardId)]);

/* Writing on the cards */

export function handleStartInlineEdit(placementId: string): void {
  canvas.setState({ editingFrameId: null, editingEdgeId: null, inlineEditPlacementId: placementId });
}

/** Ends the writing on a card. It opens again when its text could not be saved, unless the large editor shows it. */
export async function handleStopInlineEdit(placementId: string, isSaved: Promise<boolean>): Promise<void> {
  if (canvas.getState().inlineEditPlacementId === placementId) canvas.setState({ inlineEditPlacementId: null });
  if (await isSaved) return;
  const { inlineEditPlacementId, detailCardId } = canvas.getState();
  if (inlineEditPlacementId !== null || detailCardId !== null) return;
  if (shownPage()?.placements.some(({ id }) => id === placementId)) handleStartInlineEdit(placementId);
}

export function handleOpenDetailModal(placementId: string): void {
  const cardId = shownPage()?.placements.find(({ id }) => id === placementId)?.cardId;
  if (!cardId || !useCardStore.getState().cards.some(({ id }) => id === cardId)) return;
  canvas.setState({ inlineEditPlacementId: null, editingFrameId: null, editingEdgeId: null, detailCardId: cardId });
}

/** The press on a colour also ends writing on the card, so that text is saved first and then left as it is. */
export function handleChangeCardColor(cardId: string, color: BookCardColor): Promise<boolean> {
  const draft = draftOf(cardId);
  draft.type({ color });
  return draft.finish();
}
