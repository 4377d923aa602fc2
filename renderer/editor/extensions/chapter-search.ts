import {
  getSearchQuery,
  openSearchPanel,
  SearchQuery,
  search,
  searchKeymap,
  searchPanelOpen,
  setSearchQuery,
} from '@codemirror/search';
import { EditorState, type Extension } from '@codemirror/state';
import { EditorView, type KeyBinding, keymap, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { withoutColorTags } from '#shared/text/color-marks';
import { holdFocus } from '../../controls/kept-focus';
import { ColorLine } from './color-tags';
import { bodyStart, isLivePreview } from './front-matter';
import { headingTextStart } from './heading-line';

/** The search within a chapter, with the keys of word processors, and the number of places that it finds. */
export const chapterSearch = (): Extension => [
  // The pane opens the search itself: CodeMirror would do so with Shift and Caps Lock too, which search the book.
  keymap.of([...replaceKeys, ...searchKeymap.filter(({ key }) => key !== 'Mod-f')]),
  search(),
  meantMatches,
  steadyFields,
  searchCount,
];

/** Finds only what the writer has typed into the panel and can see in the text. */
const meantMatches = EditorState.transactionExtender.of(({ effects }) => {
  const query = effects.find((effect) => effect.is(setSearchQuery))?.value as SearchQuery | undefined;
  if (!query || query.test) return null;
  const meant = new SearchQuery({ ...query, test: isMeant });
  // CodeMirror takes a whole Chinese clause for one word, so no name would be found. The box in the panel stays as it is.
  if (query.wholeWord && /\p{Script=Han}/u.test(query.search)) {
    const anywhere = new SearchQuery({ ...query, wholeWord: false, test: isMeant }) as SearchQuery & {
      create(): unknown;
    };
    Object.assign(meant, { create: () => anywhere.create() });
  }
  return { effects: setSearchQuery.of(meant) };
});

const isMeant = (match: string, state: EditorState, from: number, to: number) =>
  isTyped(match, state) && isVisible(state, from, to);

/**
 * CodeMirror also takes "…" for three dots, and a Chinese blank or comma for a Latin one. Whoever replaces one by the
 * other would get more than four dots, or lose the indent of every paragraph.
 */
function isTyped(match: string, state: EditorState): boolean {
  const { regexp, caseSensitive, unquoted } = getSearchQuery(state) as SearchQuery & { unquoted: string };
  const folded = (text: string) => (caseSensitive ? text : text.toLowerCase()).normalize();
  return regexp || folded(match) === folded(unquoted);
}

/**
 * What is found in hidden text could not be shown, and would be replaced unseen: quotation marks in the tags of coloured
 * words, the blank behind the marker of a heading.
 */
function isVisible(state: EditorState, from: number, to: number): boolean {
  if (!isLivePreview(state)) return true;
  const textStart = headingTextStart(state, state.doc.lineAt(from));
  const shown = new ColorLine(state.doc, from).over(Math.max(from, textStart), 1);
  return from >= bodyStart(state.doc) && (shown === from || shown < to);
}

/** Searches for the selected words. CodeMirror would include the tags between them. */
export function searchSelection(view: EditorView): void {
  openSearchPanel(view);
  const query = getSearchQuery(view.state);
  const search = withoutColorTags(query.search);
  if (search === query.search) return;
  view.dispatch({ effects: setSearchQuery.of(new SearchQuery({ ...query, search })) });
  view.dom.querySelector<HTMLInputElement>('[main-field]')?.select();
}

/** Word processors replace by Ctrl+H, and there the Tab key leads from what is searched to what replaces it. */
const replaceKeys: KeyBinding[] = [
  { win: 'Ctrl-h', linux: 'Ctrl-h', scope: 'editor search-panel', run: openReplace },
  { key: 'Tab', scope: 'search-panel', run: goToReplacement },
];

function openReplace(view: EditorView): boolean {
  searchSelection(view);
  return true;
}

function goToReplacement({ dom }: EditorView): boolean {
  const replacement = dom.querySelector<HTMLInputElement>('.cm-search [name=replace]');
  if (!replacement || !dom.querySelector('[main-field]:focus')) return false;
  replacement.focus();
  replacement.select();
  return true;
}

const steadyFields = ViewPlugin.define(({ dom }) => {
  const listening = new AbortController();
  // CodeMirror reads the fields when a key comes up, and so would miss what was pasted by the menu before Enter.
  const read = ({ target }: Event) => {
    if ((target as Element).matches('.cm-search .cm-textfield')) target!.dispatchEvent(new Event('change'));
  };
  const press = (event: Event) => (event.target as Element).closest('.cm-search') && holdFocus(event);
  dom.addEventListener('input', read, listening);
  dom.addEventListener('mousedown', press, listening);
  return { destroy: () => listening.abort() };
});

const PAUSE_MS = 60;

/** Says in CodeMirror's search panel how many places there are, or how many were replaced. */
const searchCount = ViewPlugin.define((view) => {
  const status = Object.assign(document.createElement('span'), { className: 'cm-search-count' });
  status.setAttribute('role', 'status');
  let timer: ReturnType<typeof setTimeout> | undefined;

  function show(text: string): void {
    const panel = view.dom.querySelector('.cm-search');
    if (panel && !panel.contains(status)) panel.append(status);
    status.textContent = text;
  }

  return {
    update({ state, startState, docChanged, selectionSet, transactions }: ViewUpdate) {
      if (!searchPanelOpen(state)) return;
      const isNew = getSearchQuery(state) !== getSearchQuery(startState) || !searchPanelOpen(startState);
      if (!isNew && !docChanged && !selectionSet) return;
      const replaced = transactions
        .filter((transaction) => transaction.isUserEvent('input.replace.all'))
        .flatMap(({ effects }) => effects.find((effect) => effect.is(EditorView.announce))?.value as string);
      clearTimeout(timer);
      timer = setTimeout(() => show(replaced[0]?.replace(/\.$/, '') ?? countIn(view.state)), PAUSE_MS);
    },
    destroy: () => clearTimeout(timer),
  };
});

function countIn(state: EditorState): string {
  const query = getSearchQuery(state);
  if (!query.search || !query.valid) return '';
  const { from, to } = state.selection.main;
  let count = 0;
  let current = 0;
  for (const match of matches(query, state)) {
    count++;
    if (match.from === from && match.to === to) current = count;
  }
  if (count === 0) return '没有找到';
  return current > 0 ? `第 ${current} 处，共 ${count} 处` : `共 ${count} 处`;
}

function* matches(query: SearchQuery, state: EditorState): Generator<{ from: number; to: number }> {
  const cursor = query.getCursor(state);
  for (let next = cursor.next(); !next.done; next = cursor.next()) yield next.value;
}
