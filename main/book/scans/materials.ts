import { existsSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { DEFAULT_MATERIAL_FOLDERS, MANUSCRIPT_DIR_NAME } from '#shared/book-folder';
import { fileNameOf } from '#shared/document-file';
import { classifyMaterialKind } from '#shared/material-kind';
import { compareText } from '#shared/name-order';
import type { MaterialKind } from '#shared/records/book';
import { type ExpansionMaterial, type ExpansionMaterialsRequest, KIND_LABEL } from '#shared/records/expansion';
import { cutText, shorten } from '#shared/text/cut';
import { extractWikiLinks } from '#shared/text/wiki-links';
import { type ScopedBook, walkMarkdownFiles } from '../../files';
import type { BookFile, FileFactsStore } from './file-facts';
import { OPENING_CHARS } from './text-facts';

/** A note that can help a model to write a passage of the book. */
export interface MaterialCandidate {
  path: string;
  /** The title that the note gives itself, or else the name of its file. */
  name: string;
  kind: MaterialKind;
  aliases: readonly string[];
  /** The beginning of its text, cleaned. */
  opening: string;
}

/** The opening is a little longer, so that an excerpt can tell whether there is more. */
const MAX_NOTE_CHARS = OPENING_CHARS - 2;

/** All notes in the folders for materials that are not empty. */
export async function collectBookMaterialCandidates(
  files: FileFactsStore,
  { bookRoot }: Pick<ScopedBook, 'bookRoot'>,
): Promise<MaterialCandidate[]> {
  const notes: BookFile[] = [];
  for (const folder of [...DEFAULT_MATERIAL_FOLDERS].sort(compareText)) {
    const path = join(bookRoot, folder);
    if (!existsSync(path) || !lstatSync(path).isDirectory()) continue;
    walkMarkdownFiles(bookRoot, path, folder, new Set([MANUSCRIPT_DIR_NAME]), (file, bookRelPath) => {
      notes.push({ path: file, bookRelPath });
    });
  }
  const facts = await files.readNotes(notes);
  return notes.flatMap(({ bookRelPath: path }, index) => {
    const { title, kind, aliases = [], opening } = facts[index] ?? {};
    if (!opening) return [];
    return { path, name: title ?? fileName(path), kind: classifyMaterialKind(path, kind), aliases, opening };
  });
}

const fileName = (path: string) => fileNameOf(path).replace(/\.md$/, '').normalize();

/** Every material, for the writer to choose from. */
export const listMaterials = (candidates: readonly MaterialCandidate[]): ExpansionMaterial[] =>
  candidates.map(({ path, name, kind, opening }) => ({
    path,
    name: fileName(path),
    kind,
    title: name,
    excerpt: shorten(opening, MAX_NOTE_CHARS),
    score: 0,
    matchedBy: 'manual',
    selected: true,
  }));

/** What a model reads of each material besides its title and text. */
const OVERHEAD = 20;
/** The characters before and after a prompt that count as its scene. */
const SCENE_BEFORE = 1600;
const SCENE_AFTER = 900;

/** Nobody looks through more. The writer can search for the others in the list of all materials. */
const MAX_RANKED = 40;

/**
 * Sorts the materials by what prompt and scene say of them, and selects the first that fit. The best of each kind
 * come before all others, and equal ones keep their order. Of a book with very many notes the last are left out.
 */
export function rankAndSelectMaterials(
  candidates: readonly MaterialCandidate[],
  {
    prompt = '',
    before = '',
    after = '',
    maxTotalChars = 3400,
    maxNoteChars = MAX_NOTE_CHARS,
    maxNotes = 7,
  }: ExpansionMaterialsRequest,
): ExpansionMaterial[] {
  const scene = `${before.slice(-SCENE_BEFORE)}\n${after.slice(0, SCENE_AFTER)}`;
  const inPrompt = passageOf(prompt);
  const inScene = passageOf(scene);

  const ranked = candidates.map(({ path, name, kind, aliases, opening }): ExpansionMaterial => {
    const bearing = [name, ...aliases].map((term) => term.trim().toLowerCase());
    const terms = splitCandidateNames(name, aliases).map((term) => term.toLowerCase());
    const isLinked = ({ links }: Passage) => links.size > 0 && bearing.some((term) => links.has(term));
    const isMentioned = ({ text }: Passage) => terms.some((term) => term.length >= 2 && text.includes(term));
    const linked = (isLinked(inPrompt) ? 10 : 0) + (isLinked(inScene) ? 10 : 0);
    const mentioned = (isMentioned(inPrompt) ? 3 : 0) + (isMentioned(inScene) ? 1 : 0);
    return {
      path,
      name,
      kind,
      title: name || KIND_LABEL[kind],
      excerpt: excerptOf(opening, Math.min(maxNoteChars, MAX_NOTE_CHARS)),
      score: linked + mentioned,
      matchedBy: linked ? 'wikilink' : mentioned ? 'mention' : 'fallback',
      selected: false,
    };
  });
  ranked.sort((a, b) => b.score - a.score);
  const kinds: MaterialKind[] = ['outline', 'character', 'setting'];
  const best = kinds.flatMap((kind) => ranked.find((material) => material.kind === kind) ?? []);
  const materials = [...best, ...ranked.filter((material) => !best.includes(material))];

  let room = maxTotalChars;
  let selected = 0;
  for (const material of materials) {
    if (selected >= maxNotes) break;
    const cost = material.title.length + material.excerpt.length + OVERHEAD;
    if (cost > room && selected > 0) continue;
    material.selected = true;
    selected++;
    room -= cost;
  }
  return materials.filter((material, index) => index < MAX_RANKED || material.selected);
}

/** A text in lower case, and the notes that it links to. */
const passageOf = (text: string) => ({
  text: text.toLowerCase(),
  links: new Set(extractWikiLinks(text).map((target) => target.toLowerCase())),
});

type Passage = ReturnType<typeof passageOf>;

const excerptOf = (text: string, max: number) => (text.length > max ? `${cutText(text, max).trimEnd()}…` : text);

/** Names of folders and lists, which every text mentions. */
const GENERIC_NAMES = new Set('大纲 角色 人物 设定 资料 世界观 细纲 剧情 索引 总览'.split(' '));

/** The words by which a text may mention a note: its names, and the parts of a name that has several. */
export function splitCandidateNames(name: string, aliases: readonly string[]): string[] {
  const parts = name.split(/[\s:：·（）()、/|\-—]+/).filter((part) => part.length >= 2 && part.length <= 24);
  const terms = [name, ...parts, ...aliases].map((term) => term.trim());
  return [...new Set(terms)].filter((term) => term && !GENERIC_NAMES.has(term));
}
