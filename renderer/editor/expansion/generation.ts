import { documentTitle } from '#shared/document-file';
import type { IpcResult } from '#shared/ipc';
import { type ExpansionGenerateRequest, type ExpansionMaterial, KIND_LABEL } from '#shared/records/expansion';
import { type ExpansionLength, MAX_STYLE_PROMPT_CHARS } from '#shared/records/settings';
import type { WorkspaceBook } from '#shared/records/workspace';
import { cleanMarkdownForPrompt } from '#shared/text/clean-text';
import { cutText, keepEnd } from '#shared/text/cut';
import { CHAPTER_BUDGET, chapterContext, trimRepeatedContext } from '#shared/text/expansion-context';
import { trimmedText, withoutUndefined } from '#shared/values';
import { api } from '../../state/bridge';
import type { ExpansionBracketTarget } from './targets';

export const MAX_EXTRA_INSTRUCTION_CHARS = 200;
export const MAX_KB_CARDS = 3;

/** A note of the knowledge base about how to write. */
export interface ExpansionKbCard {
  docId: string;
  title: string;
  mountName: string;
}

/** What the writer can set for one expansion. */
export interface ExpansionChoices {
  useMaterials: boolean;
  materials: readonly ExpansionMaterial[];
  kbCards?: readonly ExpansionKbCard[];
  promptOverride?: string;
  extraInstruction?: string;
  targetLength: ExpansionLength;
}

interface GenerationParameters extends ExpansionChoices {
  requestId: string;
  book: WorkspaceBook | null;
  relPath: string;
  chapterText: string;
  target: ExpansionBracketTarget;
  stylePrompt: string;
}

/** Asks for the new text. What the model repeated of the text around it is removed. */
export async function invokeExpansionGeneration(parameters: GenerationParameters): Promise<IpcResult<string>> {
  const request = buildGenerateRequest(parameters);
  const answer = await api.expansion.generate(request);
  if (!answer.ok) return answer;
  const context = { before: request.cleanBefore, after: request.cleanAfter };
  return { ok: true, data: trimRepeatedContext(answer.data.text, context) };
}

function buildGenerateRequest({ requestId, book, relPath, chapterText, target, ...choices }: GenerationParameters) {
  const { before, after, earlierTextOmitted } = chapterContext(chapterText, target);
  const cleanBefore = cleanMarkdownForPrompt(before, { stripFrontmatter: !earlierTextOmitted });
  const cleanAfter = cleanMarkdownForPrompt(after, { stripFrontmatter: false });
  const useMaterials = choices.useMaterials && book !== null;
  const kbCardDocIds = [...new Set(choices.kbCards?.map(({ docId }) => docId.trim()))].filter(Boolean);
  const extraInstruction = trimmedText(choices.extraInstruction);
  return withoutUndefined({
    requestId,
    bookId: book?.id,
    bookRoot: book?.bookRoot,
    workTitle: book?.title,
    chapterTitle: documentTitle(relPath),
    chapterRelPath: relPath,
    chapterText,
    from: target.from,
    to: target.to,
    prompt: target.prompt,
    promptOverride: trimmedText(choices.promptOverride),
    extraInstruction: extraInstruction && cutText(extraInstruction, MAX_EXTRA_INSTRUCTION_CHARS),
    stylePrompt: cutText(choices.stylePrompt.trim(), MAX_STYLE_PROMPT_CHARS),
    targetLength: choices.targetLength,
    useMaterials: useMaterials || kbCardDocIds.length > 0,
    cleanBefore: keepEnd(cleanBefore, CHAPTER_BUDGET),
    cleanAfter: cutText(cleanAfter, CHAPTER_BUDGET),
    materials: useMaterials
      ? choices.materials
          .filter((material) => material.selected)
          .map(({ kind, title, excerpt }) => ({ type: KIND_LABEL[kind], title, text: excerpt }))
      : [],
    kbCardDocIds: kbCardDocIds.length > 0 ? kbCardDocIds.slice(0, MAX_KB_CARDS) : undefined,
  }) satisfies ExpansionGenerateRequest;
}

/** The notes of the book that fit the prompt and the text around it, the best of them selected. */
export async function resolveExpansionMaterials(
  book: WorkspaceBook | null,
  { from, to, prompt }: ExpansionBracketTarget,
  chapterText: string,
): Promise<ExpansionMaterial[]> {
  if (!book) return [];
  const answer = await api.book.resolveExpansionMaterials({
    bookId: book.id,
    bookRoot: book.bookRoot,
    prompt,
    before: chapterText.slice(0, from),
    after: chapterText.slice(to),
  });
  return answer.ok ? answer.data : [];
}
