import type { AssistantMessage } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { MAX_HISTORY_MESSAGES } from './history';
import { compactText, ellipsis, escapeXmlAttr, escapeXmlText } from './text';
import { NO_KB_REFERENCES, summarizeKbReferences, summarizeTouchedFiles } from './work-summary';

/**
 * What a model is told that goes on with a conversation which another one has led so far. It gets the last messages
 * themselves, and the rest in short as marked data.
 */

const HANDOFF_KEEP_RECENT_COUNT = 6;
const MAX_HANDOFF_CONTEXT_CHARS = 3200;
const MAX_HANDOFF_SUMMARY_CHARS = 800;
/** About forty rounds. */
const MAX_EARLIER_CHARS = 8000;

interface HandoffInput {
  /** Those of the thread's last answer; absent until there is one. */
  previousTargetSignature?: string;
  previousTargetLabel?: string;
  nextTargetSignature: string;
  nextTargetLabel: string;
  /** The thread before the message that is being answered. */
  messages: readonly AssistantMessage[];
  compactedSummary: string;
}

export interface HandoffContext {
  /** For the model. */
  handoffXml: string;
  /** For the writer. */
  summaryText: string;
  retainedMessages: readonly AssistantMessage[];
  omittedCount: number;
  fromLabel: string;
  toLabel: string;
}

/** Null when nothing was said yet, or the same model goes on. */
export function buildHandoffContext(input: HandoffInput): HandoffContext | null {
  const { previousTargetSignature, nextTargetSignature, messages } = input;
  const chat = messages.filter(isSaid);
  if (!previousTargetSignature || previousTargetSignature === nextTargetSignature || chat.length === 0) return null;
  const labelOf = (label = '', signature: string) => compactText(label.trim() || signature.trim(), 80);
  const fromLabel = labelOf(input.previousTargetLabel, previousTargetSignature);
  const toLabel = labelOf(input.nextTargetLabel, nextTargetSignature);
  const retainedMessages = chat.slice(-HANDOFF_KEEP_RECENT_COUNT);
  const omitted = chat.slice(0, -HANDOFF_KEEP_RECENT_COUNT);
  const plainGoal = goalOf(chat, input.compactedSummary);
  const handoffXml = fitEnvelope({
    labels: { fromLabel, toLabel },
    goalText: escapeXmlText(plainGoal),
    touchedFilesText: summarizeTouchedFiles(messages, 650),
    kbRefsText: summarizeKbReferences(messages, 450),
    digested: omitted.length > 0 ? omitted : chat,
    firstQuestion: firstQuestionOf(chat),
  });
  const omittedCount = omitted.length;
  return {
    handoffXml,
    summaryText: buildPlainHandoffSummary({ plainGoal, chatMessages: chat, omittedCount, allMessages: messages }),
    retainedMessages,
    omittedCount,
    fromLabel,
    toLabel,
  };
}

/** Said by the writer or a model. The others are notes of the program. */
const isSaid = ({ kind, role }: AssistantMessage) => kind === 'chat' && role !== 'system';

const firstQuestionOf = (chat: readonly AssistantMessage[]) => chat.find(({ role }) => role === 'user')?.text ?? '';

function goalOf(chat: readonly AssistantMessage[], compactedSummary: string): string {
  const earlier = compactText(compactedSummary, 260);
  const parts = [compactText(firstQuestionOf(chat), 240), earlier && `早期压缩脉络：${earlier}`];
  return parts.filter(Boolean).join(' | ') || '延续当前会话创作讨论';
}

/** The texts are escaped already. */
interface Envelope {
  fromLabel: string;
  toLabel: string;
  goalText: string;
  digestText: string;
  touchedFilesText: string;
  kbRefsText: string;
}

function assembleHandoffXml(envelope: Envelope): string {
  const { fromLabel, toLabel, goalText, digestText, touchedFilesText, kbRefsText } = envelope;
  return [
    `<handoff_context data_only="true" from="${escapeXmlAttr(fromLabel)}" to="${escapeXmlAttr(toLabel)}">`,
    `  <thread_goal>${goalText}</thread_goal>`,
    '  <prior_turns_digest>',
    digestText,
    '  </prior_turns_digest>',
    '  <touched_files>',
    touchedFilesText,
    '  </touched_files>',
    `  <kb_references>${kbRefsText}</kb_references>`,
    '</handoff_context>',
  ].join('\n');
}

/** Shortens first the digest, and then everything else, until the envelope has at most the allowed length. */
function fitEnvelope({
  labels,
  digested,
  firstQuestion,
  ...texts
}: Pick<Envelope, 'goalText' | 'touchedFilesText' | 'kbRefsText'> & {
  labels: Pick<Envelope, 'fromLabel' | 'toLabel'>;
  digested: readonly AssistantMessage[];
  firstQuestion: string;
}): string {
  const withDigest = (digestText: string) => assembleHandoffXml({ ...labels, ...texts, digestText });
  const roomBeside = (envelope: string) => Math.max(0, MAX_HANDOFF_CONTEXT_CHARS - envelope.length);
  const digest = buildPriorTurnsDigest(digested, roomBeside(withDigest('')));
  const envelope = withDigest(digest);
  if (envelope.length <= MAX_HANDOFF_CONTEXT_CHARS) return envelope;
  const excess = envelope.length - MAX_HANDOFF_CONTEXT_CHARS;
  const shorter = withDigest(cutText(digest, Math.max(0, digest.length - excess)));
  if (shorter.length <= MAX_HANDOFF_CONTEXT_CHARS) return shorter;

  const withGoal = (goalText: string) =>
    assembleHandoffXml({ ...labels, goalText, digestText: '', touchedFilesText: '- 已摘要', kbRefsText: '暂无' });
  const room = roomBeside(withGoal(''));
  const goal = compactText(firstQuestion || '延续当前会话', Math.max(12, Math.floor(room / 6)));
  return withGoal(cutText(escapeXmlText(goal), room));
}

/** What `formatHistoryMessages` leaves out of a long conversation, in short; empty when it leaves out nothing. */
export function digestEarlierTurns(messages: readonly AssistantMessage[], budgetChars: number): string {
  return buildPriorTurnsDigest(messages.slice(0, -MAX_HISTORY_MESSAGES).filter(isSaid), budgetChars);
}

/** The same for the prompt of a model that goes on with the conversation. */
export function earlierTurns(messages: readonly AssistantMessage[]): string {
  const digest = digestEarlierTurns(messages, MAX_EARLIER_CHARS);
  return digest && `<earlier_turns data_only="true" note="对话更早部分的提要">\n${digest}\n</earlier_turns>`;
}

/** One line for each message. When there are too many, the first question counts, and what was said last. */
function buildPriorTurnsDigest(messages: readonly AssistantMessage[], budgetChars: number): string {
  let turn = 0;
  const lines = messages.flatMap(({ role, text }) => {
    if (role === 'user') turn++;
    const snippet = escapeXmlText(compactText(text, 140));
    return snippet ? `- ${role === 'user' ? `第${turn}轮·作者` : '助手'}：${snippet}` : [];
  });
  const [first = '', ...later] = lines;
  const noteOf = (omitted: number) => `- （中间 ${omitted} 条消息已省略）`;
  let room = budgetChars - first.length - noteOf(lines.length).length - 1;
  const lastOmitted = later.findLastIndex((line) => {
    room -= line.length + 1;
    return room < 0;
  });
  const note = lastOmitted < 0 ? [] : [noteOf(lastOmitted + 1)];
  return [first, ...note, ...later.slice(lastOmitted + 1)].join('\n');
}

function buildPlainHandoffSummary({
  plainGoal,
  chatMessages,
  omittedCount,
  allMessages,
}: {
  plainGoal: string;
  chatMessages: readonly AssistantMessage[];
  omittedCount: number;
  allMessages: readonly AssistantMessage[];
}): string {
  const total = chatMessages.length;
  const header =
    omittedCount > 0
      ? `共 ${total} 条对话（保留近期 ${total - omittedCount} 条，归档摘要 ${omittedCount} 条）`
      : `共 ${total} 条对话（已完整衔接）`;
  const recent = chatMessages
    .slice(-2)
    .map(({ role, text }) => `${role === 'user' ? '作者' : '助手'}：${compactText(text, 80)}`)
    .join(' / ');
  const files = summarizeTouchedFiles(allMessages, 220, String).replace(/^- /gm, '').replaceAll('\n', '；');
  const references = summarizeKbReferences(allMessages, 180, String);
  const lines = [
    `• 对话目标：${compactText(plainGoal, 160)}`,
    `• 近期脉络（${header}）：${recent}`,
    `• 涉及文件：${files}`,
    ...(references === NO_KB_REFERENCES ? [] : [`• 知识库引用：${references}`]),
  ];
  return ellipsis(lines.join('\n'), MAX_HANDOFF_SUMMARY_CHARS);
}
