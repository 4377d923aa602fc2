import { CREATION_LOG_FILENAME } from '#shared/book-folder';
import type { AssistantMessage, BookRuntimeState, FileChange, KbCitation } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { isPlainObject, trimmedText } from '#shared/values';
import type { WriteSnapshot } from '../../files';
import { type ResolvedConnection, runEngineAssistantTurn } from '../../models';
import { timeLimit } from '../../time-limit';
import { readWrittenJson } from '../../written-json';
import type { BookEntry } from '../entry';
import { closeAgent } from '../entry-state';
import { digestEarlierTurns, formatHistoryMessages, isSamePassage, MAX_SUMMARY_CHARS } from '../prompts';
import { oneLine } from '../threads';
import { newMessage } from '../turn/messages';

/** A model that thinks, or runs on the writer's own computer, takes minutes. The writer can stop it. */
const TIME_LIMIT_MS = 600_000;
const MAX_DIGEST_CHARS = 20_000;
const MAX_KEPT_CITATIONS = 12;
const FALLBACK_TITLE = '会话压缩归档';

const SYSTEM_PROMPT =
  '你是小说创作工作台的上下文压缩助手。请输出纯 JSON：{"summary":"简洁 Markdown 概括已确认设定、剧情决策与待办（<=800字）","logTitle":"简短阶段标题（<=18字）","logBullets":"- 要点1\\n- 要点2"}。禁止编造。';

export interface CompactionServices {
  recordCheckpoint(snapshot: WriteSnapshot, summary: string): FileChange;
  /** The state as it will be when the command has ended. */
  stateAfterwards(): Promise<BookRuntimeState>;
  /** Tells the window that state, and returns it. */
  tellEnd(): Promise<BookRuntimeState>;
  /** Tells the window that the book is busy, so that the writer sees a long command and can stop it. */
  showActivity(activity: string): Promise<unknown>;
  resolveCompactConnection(): Promise<ResolvedConnection>;
  /** Aborts when the writer stops the command. */
  signal: AbortSignal;
}

/**
 * Replaces the active thread's messages by a summary, and files it in the creation log. Without a model the last
 * messages in short are the summary; then the whole thread is kept beside it.
 */
export async function compactAssistantThread(
  services: CompactionServices,
  entry: BookEntry,
  instructions: string,
): Promise<BookRuntimeState> {
  if (entry.store.getActiveThread().messages.every(({ kind }) => kind === 'compact')) {
    return services.stateAfterwards();
  }
  await services.showActivity('正在压缩会话…');
  let state: BookRuntimeState;
  try {
    await replaceBySummary(services, entry, instructions);
  } finally {
    // Also after a failure, because the window shows the book as busy.
    state = await services.tellEnd();
  }
  return state;
}

async function replaceBySummary(services: CompactionServices, entry: BookEntry, instructions: string): Promise<void> {
  const { store, adapter } = entry;
  const thread = store.getActiveThread();
  const earlier = thread.messages;
  const answer = await askForSummary(services, entry, instructions);
  if (!answer) store.keepBeforeCompaction();
  const { logTitle, logBullets, ...payload } = parseCompactPayload(answer || lastMessages(earlier));
  const summary = answer ? payload.summary : withEarlierSummary(thread.compactedSummary, payload.summary);
  let logged: FileChange | undefined;
  if (adapter) {
    const { snapshot } = adapter.appendLog({ title: logTitle, content: logBullets });
    logged = services.recordCheckpoint(snapshot, `${FALLBACK_TITLE} · ${logTitle}`);
  }
  const fileChanges = [...changesToKeep(entry.ledger, earlier), ...(logged ? [logged] : [])];
  const kbCitations = citationsToKeep(earlier);
  // What the writer has named can still be read.
  const mentions = [...new Set(earlier.flatMap((message) => message.mentions ?? []))];
  await closeAgent(entry);
  thread.acpSessionId = null;
  thread.compactedSummary = summary;
  thread.messages = [
    newMessage({
      kind: 'compact',
      role: 'system',
      text: summary,
      ...(fileChanges.length > 0 && { fileChanges }),
      ...(kbCitations.length > 0 && { kbCitations }),
      ...(mentions.length > 0 && { mentions }),
    }),
  ];
  store.saveThread(thread);
}

/** Returns an empty text when there is no model to ask. One that fails must not cost the conversation, so that rejects. */
async function askForSummary(
  { resolveCompactConnection, signal }: CompactionServices,
  { store, bookTitle }: BookEntry,
  instructions: string,
): Promise<string> {
  try {
    const connection = await resolveCompactConnection();
    if (!connection.hasApiKey && !connection.apiKeyOptional) return '';
    const { text, isCut } = await runEngineAssistantTurn({
      connection,
      systemPrompt: SYSTEM_PROMPT,
      historyMessages: [],
      userPrompt: [
        `作品：《${bookTitle}》${instructions && `\n额外要求：${instructions}`}`,
        `历史对话：\n${historyText(store.getActiveThread())}`,
      ].join('\n\n'),
      maxToolRounds: 1,
      signal: AbortSignal.any([signal, timeLimit(TIME_LIMIT_MS, '会话压缩请求超时')]),
    });
    if (isCut || !text.trim()) throw new Error('模型没有写完摘要，请重试，或换一个模型。');
    return text.trim();
  } catch (error) {
    throw signal.aborted ? new Error('已停止会话压缩') : error;
  }
}

/** Everything that the summary will replace: the last messages in full, and those before them in short. */
function historyText({ messages, compactedSummary }: { messages: AssistantMessage[]; compactedSummary: string }) {
  const items = formatHistoryMessages(messages, compactedSummary).map(({ role, content }) => `${role}: ${content}`);
  return [digestEarlierTurns(messages, MAX_DIGEST_CHARS), ...items].filter(Boolean).join('\n\n');
}

const lastMessages = (messages: readonly AssistantMessage[]): string =>
  messages
    .filter(({ role }) => role !== 'system')
    .slice(-6)
    .map(({ role, text }) => `- ${role === 'user' ? '作者' : '助手'}：${cutText(oneLine(text), 90)}`)
    .join('\n');

/** Models get only the beginning of a long summary, so the newest must not lie beyond it. */
const withEarlierSummary = (earlier: string, summary: string): string =>
  [cutText(earlier.trim(), MAX_SUMMARY_CHARS - summary.length - 1), summary].filter(Boolean).join('\n');

interface CompactPayload {
  summary: string;
  logTitle: string;
  logBullets: string;
}

/** An answer that is not the JSON that was asked for is itself the summary. */
export function parseCompactPayload(raw: string): CompactPayload {
  const text = raw.trim();
  // Many models put words around it.
  const parsed = readWrittenJson(text.slice(text.search(/\{\s*"/), text.lastIndexOf('}') + 1));
  const payload = isPlainObject(parsed) ? parsed : {};
  const summary = trimmedText(payload.summary);
  if (summary) {
    return {
      summary,
      logTitle: cutText(trimmedText(payload.logTitle) ?? FALLBACK_TITLE, 24),
      logBullets: trimmedText(payload.logBullets) ?? `- ${cutText(summary.replace(/[\r\n]+/g, ' '), 200)}`,
    };
  }
  const lines = text.split('\n').flatMap((line) => line.trim() || []);
  const bullets = lines.slice(0, 6).map((line) => (line.startsWith('-') ? line : `- ${line}`));
  return {
    summary: text || '已完成阶段性上下文压缩。',
    logTitle: FALLBACK_TITLE,
    logBullets: bullets.join('\n') || '- 完成阶段性讨论并归档压缩。',
  };
}

/**
 * The changes that the writer can still take back: only the messages offer that, and they go. Entries in the creation
 * log don't count, as each summary adds one.
 */
function changesToKeep(ledger: BookEntry['ledger'], messages: readonly AssistantMessage[]): FileChange[] {
  const inForce = new Set(ledger.getCheckpoints().flatMap(({ changeId, undone }) => (undone ? [] : changeId)));
  return messages
    .flatMap(({ fileChanges }) => fileChanges ?? [])
    .filter(({ changeId, relPath }) => inForce.has(changeId) && relPath !== CREATION_LOG_FILENAME);
}

/** The sources of the whole thread, each once. Those that the model read itself come first. */
function citationsToKeep(messages: readonly AssistantMessage[]): KbCitation[] {
  const kept: KbCitation[] = [];
  for (const citation of messages.flatMap(({ kbCitations }) => kbCitations ?? [])) {
    const known = kept.findIndex((other) => isSamePassage(other, citation));
    if (known < 0) kept.push(citation);
    else if (citation.source === 'tool_read' && kept[known]!.source !== 'tool_read') kept[known] = citation;
  }
  const isRead = ({ source }: KbCitation) => source === 'tool_read';
  return [...kept.filter(isRead), ...kept.filter((citation) => !isRead(citation))].slice(0, MAX_KEPT_CITATIONS);
}
