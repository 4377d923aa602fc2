import { codeFolding, foldEffect, foldedRanges, foldService, unfoldEffect } from '@codemirror/language';
import type { EditorState, Extension, Range } from '@codemirror/state';
import {
  Decoration,
  type DecorationSet,
  type EditorView,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from '@codemirror/view';
import type { TextRange } from '#shared/text/cut';
import { getLineHeadingLevel } from './heading-levels';
import { getHeadingFoldRangeForDoc } from './heading-sections';
import { visibleLines } from './visible-lines';

/** Lets the writer fold what stands under a heading. Folds belong to the view: neither text nor undo history know of them. */
export function headingFoldExtension(): Extension {
  return [
    headingFoldService,
    codeFolding({ preparePlaceholder: countHiddenLines, placeholderDOM: foldPill }),
    headingFoldTogglePlugin,
  ];
}

/** What a fold would hide: all under the heading that begins at a position. */
function sectionUnder({ doc }: EditorState, lineStart: number): TextRange | null {
  const line = doc.lineAt(lineStart);
  const section = getHeadingFoldRangeForDoc(doc, line.number - 1);
  const to = section && doc.line(section.toLine + 1).to;
  return to && to > line.to ? { from: line.to, to } : null;
}

export const headingFoldService = foldService.of(sectionUnder);

const countHiddenLines = ({ doc }: EditorState, { from, to }: TextRange) =>
  Math.max(1, doc.lineAt(to).number - doc.lineAt(from).number);

function foldPill(_view: EditorView, unfold: (event: Event) => void, lines: number): HTMLElement {
  const pill = document.createElement('button');
  pill.type = 'button';
  pill.className = 'qv-cm-fold-pill';
  pill.textContent = `已折叠 ${lines} 行`;
  pill.title = '点击展开';
  pill.onmousedown = (event) => {
    stop(event);
    unfold(event);
  };
  return pill;
}

/** The first fold that starts on a line. */
export function findFoldOnLine(state: EditorState, lineFrom: number, lineTo: number): TextRange | null {
  const folds = foldedRanges(state).iter(lineFrom);
  while (folds.value && folds.from < lineFrom) folds.next();
  return folds.value && folds.from <= lineTo ? { from: folds.from, to: folds.to } : null;
}

export const headingFoldTogglePlugin = ViewPlugin.define(
  (view) => ({
    decorations: buildHeadingFoldWidgets(view),
    update({ docChanged, viewportChanged, state, startState, view }: ViewUpdate) {
      const folded = foldedRanges(state) !== foldedRanges(startState);
      if (docChanged || viewportChanged || folded) this.decorations = buildHeadingFoldWidgets(view);
    },
  }),
  { decorations: (plugin) => plugin.decorations },
);

export function buildHeadingFoldWidgets(view: EditorView): DecorationSet {
  const toggles: Range<Decoration>[] = [];
  for (const { from, to, text } of visibleLines(view)) {
    if (getLineHeadingLevel(text) === 0) continue;
    const isFolded = findFoldOnLine(view.state, from, to) !== null;
    if (isFolded || sectionUnder(view.state, from)) toggles.push((isFolded ? unfoldToggle : foldToggle).range(from));
  }
  return Decoration.set(toggles);
}

class HeadingFoldToggleWidget extends WidgetType {
  constructor(readonly isFolded: boolean) {
    super();
  }
  toDOM(view: EditorView) {
    const toggle = document.createElement('button');
    toggle.type = 'button';
    toggle.className = this.isFolded ? 'qv-cm-fold-toggle is-folded' : 'qv-cm-fold-toggle';
    toggle.textContent = this.isFolded ? '▸' : '▾';
    toggle.title = this.isFolded ? '点击展开下属内容' : '点击收纳下属小字号内容';
    toggle.ariaLabel = toggle.title;
    toggle.onmousedown = (event) => {
      stop(event);
      toggleFold(view, view.posAtDOM(toggle));
    };
    // The place is that of a caret at the line's start; the button stands in the margin.
    const place = document.createElement('span');
    place.append(toggle);
    return place;
  }
}

// Before the hidden marker, which begins at the same place, but after a caret there: where text before a selection
// goes along with what an input method writes over, the method loses its place.
const foldToggle = Decoration.widget({ widget: new HeadingFoldToggleWidget(false), side: 1 });
const unfoldToggle = Decoration.widget({ widget: new HeadingFoldToggleWidget(true), side: 1 });

function toggleFold(view: EditorView, pos: number): void {
  const { from, to } = view.state.doc.lineAt(pos);
  const fold = findFoldOnLine(view.state, from, to);
  const range = fold ?? sectionUnder(view.state, from);
  if (range) view.dispatch({ effects: (fold ? unfoldEffect : foldEffect).of(range) });
}

/** The press is the button's alone: the caret stays where it is. */
function stop(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
