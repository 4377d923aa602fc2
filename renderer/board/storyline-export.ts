import type { CanvasPage, CardPlacement, StoryEdge } from '#shared/records/board';
import type { BookCard, CardInput } from '#shared/records/cards';

export interface StorylineSelection {
  page: CanvasPage;
  cardsById: ReadonlyMap<string, BookCard>;
  /** Without any, the whole page is exported. */
  selectedPlacementIds?: readonly string[];
}

/** The cards of a page or a selection as one Markdown text, in the order of the story. Null when there are none. */
export function buildMarkdownFromStorylineSelection(selection: StorylineSelection) {
  const data = buildOrderedStorylineExportData(selection);
  return data && { title: data.title, content: data.sections.join('\n\n') };
}

/** A new card that sums up a page or a selection, and knows the way back to it. Null when there is nothing to sum up. */
export function buildExportedStorylineCard(selection: StorylineSelection) {
  const data = buildOrderedStorylineExportData(selection);
  if (!data) return null;
  const { id: pageId, name: pageName } = selection.page;
  return {
    title: data.title,
    content: data.sections.join('\n\n'),
    color: 'blue',
    tags: [],
    origin: {
      kind: 'storyline-export',
      pageId,
      pageName,
      nodeIds: data.ordered.map(({ id }) => id),
      sparklinePoints: data.sparklinePoints,
    },
  } satisfies CardInput;
}

function buildOrderedStorylineExportData({ page, cardsById, selectedPlacementIds = [] }: StorylineSelection) {
  const selected = new Set(selectedPlacementIds);
  const exported = selected.size > 0 ? page.placements.filter(({ id }) => selected.has(id)) : page.placements;
  if (exported.length === 0) return null;
  const ordered = sortPlacementsTopologically(exported, page.edges);
  const beats = ordered.map(({ cardId }) => {
    const card = cardsById.get(cardId);
    return { title: card?.title.trim() || '未命名卡片', body: formatPreservedMultilineBody(card?.content ?? '') };
  });
  const [first, last] = [beats[0]!.title, beats.at(-1)!.title];
  return {
    title: selected.size === 0 ? `${page.name}（剧情汇总）` : beats.length === 1 ? first : `${first} → ${last}`,
    ordered,
    sections: beats.map(({ title, body }, index) => `### ${index + 1}. ${title}${body && `\n\n${body}`}`),
    sparklinePoints: buildStorylineSparklinePoints(ordered),
  };
}

const formatPreservedMultilineBody = (text: string): string => text.replace(/\r\n?/g, '\n').trim();

/**
 * A card comes after those that lead to it, and otherwise by its place on the page. Where the lines go in a circle,
 * the card with the fewest others before it breaks it open.
 */
export function sortPlacementsTopologically(
  placements: readonly CardPlacement[],
  edges: readonly StoryEdge[],
): CardPlacement[] {
  const successors = new Map(placements.map(({ id }) => [id, new Set<string>()]));
  const before = new Map(placements.map(({ id }) => [id, 0]));
  for (const { source, target } of edges) {
    const next = successors.get(source);
    if (source === target || !next || !before.has(target) || next.has(target)) continue;
    next.add(target);
    before.set(target, before.get(target)! + 1);
  }

  const remaining = [...placements].sort(comparePlacementsByPosition);
  const ordered: CardPlacement[] = [];
  while (remaining.length > 0) {
    let pick = 0;
    for (let index = 1; index < remaining.length && before.get(remaining[pick]!.id)! > 0; index++) {
      if (before.get(remaining[index]!.id)! < before.get(remaining[pick]!.id)!) pick = index;
    }
    const [placement] = remaining.splice(pick, 1);
    ordered.push(placement!);
    for (const id of successors.get(placement!.id)!) before.set(id, Math.max(0, before.get(id)! - 1));
  }
  return ordered;
}

const comparePlacementsByPosition = (a: CardPlacement, b: CardPlacement): number =>
  a.position.x - b.position.x || a.position.y - b.position.y || a.id.localeCompare(b.id);

/** The course of the story from 0 to 1, and how high each card lies among the others. */
export function buildStorylineSparklinePoints(ordered: readonly CardPlacement[]): { x: number; y: number }[] {
  if (ordered.length === 1) return [{ x: 0.5, y: 0.5 }];
  const heights = ordered.map(({ position }) => position.y);
  const lowest = Math.max(...heights);
  const span = lowest - Math.min(...heights);
  const thousandths = (value: number) => Math.round(value * 1000) / 1000;
  return heights.map((y, index) => ({
    x: thousandths(index / (ordered.length - 1)),
    y: span < 0.001 ? 0.5 : thousandths((lowest - y) / span),
  }));
}
