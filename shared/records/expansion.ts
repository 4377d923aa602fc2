import type { MaterialKind } from './book';
import type { ExpansionLength, ExpansionPrefs } from './settings';

/** How prompts are written in a chapter; absent fields mean "paren" and "AI". */
export type ExpansionSyntaxOptions = Partial<Pick<ExpansionPrefs, 'syntax' | 'prefix'>>;

/** A prompt found in a text, brackets included in the range. */
export interface ExpansionMatch {
  from: number;
  to: number;
  prompt: string;
}

/** A note of the book offered to an expansion. */
export interface ExpansionMaterial {
  path: string;
  name: string;
  kind: MaterialKind;
  title: string;
  excerpt: string;
  score: number;
  /** "manual" in the full list, which is not ranked. */
  matchedBy: 'wikilink' | 'mention' | 'fallback' | 'manual';
  selected: boolean;
}

export interface ExpansionMaterialsRequest {
  prompt?: string;
  /** The whole text on either side of the prompt. */
  before?: string;
  after?: string;
  maxTotalChars?: number;
  maxNoteChars?: number;
  maxNotes?: number;
}

/** What the model is told of one material; `type` is a label it can read. */
export interface ExpansionPromptMaterial {
  type: string;
  title: string;
  text: string;
}

export const KIND_LABEL: Readonly<Record<MaterialKind, string>> = {
  outline: '大纲',
  character: '角色',
  setting: '设定',
};

/** The `type` of technique cards, which only the back end adds. */
export const TECHNIQUE_CARD_TYPE = '写作技巧卡';

export interface ExpansionGenerateRequest {
  /** Names the run: a second request with the same id replaces the first. */
  requestId: string;
  bookId?: string;
  bookRoot?: string;
  workTitle?: string;
  chapterTitle?: string;
  chapterRelPath?: string;
  chapterText: string;
  /** The gap in `chapterText` that the new text fills. */
  from: number;
  to: number;
  prompt?: string;
  /** The prompt as the writer changed it for this run. */
  promptOverride?: string;
  extraInstruction?: string;
  /** Wins over the saved style, also when empty. */
  stylePrompt?: string;
  targetLength?: ExpansionLength;
  useMaterials?: boolean;
  /** The text on either side of the gap as the window cleaned it. */
  cleanBefore?: string;
  cleanAfter?: string;
  materials?: ExpansionPromptMaterial[];
  /** Technique cards of the knowledge base, at most three. */
  kbCardDocIds?: string[];
}

export interface ExpansionChunk {
  requestId: string;
  chunk: string;
  accumulated: string;
  /** Only on the last: `accumulated` is then the final text. */
  done?: boolean;
}

export interface ExpansionResult {
  requestId: string;
  text: string;
  model?: string;
  provider?: string;
}
