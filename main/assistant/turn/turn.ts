import { AGENTS_FILENAME } from '#shared/book-folder';
import type { AssistantSendPayload, BookRuntimeState } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { messageOf } from '../../errors';
import { followUp } from '../../follow-up';
import { runEngineAssistantTurn } from '../../models';
import type { BookEntry, Emit, RunningTurn } from '../entry';
import { settlePermissions, showActivity } from '../entry-state';
import { executeExternalCliTurn } from '../external';
import type { AssistantServices, StreamCallbacks, TurnAnswer } from '../given';
import type { ManuscriptPermissionStore } from '../manuscript-permission';
import type { CreateToolContext } from '../mcp';
import type { AssistantModeStore } from '../modes';
import { buildBookSystemPrompt, buildUserTurnPrompt, MAX_MEMORY_CHARS } from '../prompts';
import { BOOK_TOOL_TABLE } from '../tools';
import { equip } from './equipment';
import { assembleKbTurnContext } from './knowledge';
import { finishedAnswer, interruptedAnswer } from './messages';
import { type Question, storeQuestion } from './question';
import { buildStreamCallbacks } from './stream';

interface AssistantTurn {
  services: AssistantServices;
  modes: AssistantModeStore;
  permissions: ManuscriptPermissionStore;
  entry: BookEntry;
  /** It has begun already. */
  turn: RunningTurn;
  payload: AssistantSendPayload;
  /** The writer's message without blanks around it. */
  text: string;
  emit: Emit;
  createToolContext: CreateToolContext;
  /** The returned function gives the state of the moment in which it is called. */
  prepareState(entry: BookEntry): Promise<() => BookRuntimeState>;
}

/**
 * Answers the writer's message. Never rejects: a failure is told by an "error" event and stands in the state. When
 * the promise resolves, the entry is idle, and "done" was the last event.
 */
export async function executeAssistantTurn(asked: AssistantTurn): Promise<BookRuntimeState> {
  const { entry, turn, emit } = asked;
  const { bookKey, requestId } = turn;
  const { store } = entry;
  const thread = store.getActiveThread();
  const stream = buildStreamCallbacks(turn, emit);
  let isAnswered = false;
  const endAnswer = () => {
    stream.end();
    // What an agent would still change could not be taken back, because no answer would show it.
    turn.rights = null;
  };
  try {
    const question = await storeQuestion(asked);
    const showQuestion = await asked.prepareState(entry);
    emit({ bookKey, type: 'snapshot', state: showQuestion() });
    const answer = await askChannel(asked, question, stream);
    endAnswer();
    isAnswered = true;
    question.answerWith(finishedAnswer(turn, answer));
  } catch (error) {
    endAnswer();
    const message = error instanceof Error ? messageOf(error) : String(error);
    const { code: known } = Object(error) as { code?: unknown };
    const code = typeof known === 'string' ? known : 'ASSISTANT_FAILED';
    entry.lastError = { code, message };
    // When only saving has failed, the whole answer stands in the thread already. When the book has been moved
    // meanwhile, what there was went with it.
    const isKept = isAnswered || entry.turn !== turn;
    const interrupted = isKept ? null : interruptedAnswer(turn, message);
    if (interrupted) {
      thread.messages.push(interrupted);
      followUp('keeping an interrupted answer', () => store.saveThread(thread));
    }
    await followUp('telling why an answer ended', async () => {
      const showFailure = await asked.prepareState(entry);
      emit({ bookKey, type: 'error', requestId, error: message, code, state: showFailure() });
    });
  }
  const showEnd = await asked.prepareState(entry).finally(() => {
    entry.turn = null;
    settlePermissions(turn);
  });
  const state = showEnd();
  emit({ bookKey, type: 'done', state });
  return state;
}

async function askChannel(asked: AssistantTurn, question: Question, stream: StreamCallbacks): Promise<TurnAnswer> {
  const { services, entry, turn, payload, text, emit } = asked;
  const { mode, resolved, priorContext, historyMessages } = question;
  const { target } = resolved;
  const { skills, signatures, manuscriptWriteEnabled, manuscriptBlockedByChannel } = await equip(asked, question);

  const kbPriorityEnabled = payload.kbPriorityEnabled ?? services.settings.load().kbPriorityEnabled;
  const { blocks, signature, ...knowledge } = await assembleKbTurnContext(asked, kbPriorityEnabled);
  const systemPrompt = buildBookSystemPrompt({
    ...knowledge,
    bookTitle: entry.bookTitle,
    adapter: entry.adapter,
    enabledSkills: skills,
    activeMode: mode,
    manuscriptWriteEnabled,
    manuscriptBlockedByChannel,
  });
  // What the prompts show, models rewrite without reading it.
  const textsShown = new Map<string, string>();
  const userPrompt = buildUserTurnPrompt(entry.adapter, { ...payload, text }, blocks, textsShown);
  turn.textsRead = new Map(textsShown);
  const memory = entry.adapter?.readCurrentFileForConflictCheck(AGENTS_FILENAME);
  if (memory) turn.textsRead.set(AGENTS_FILENAME, cutText(memory, MAX_MEMORY_CHARS));
  const conversation = { systemPrompt, historyMessages, reasoningEffort: target.reasoningEffort };

  if (target.kind === 'external-cli') {
    return executeExternalCliTurn({
      ...asked,
      ...conversation,
      ...stream,
      priorContext,
      userPrompt,
      textsShown,
      signatures: [...signatures, signature],
      cliInstanceId: target.cliInstanceId,
      channelLabel: resolved.channelLabel,
      requestedModelId: target.modelId,
      manuscriptWriteEnabled,
    });
  }
  const connection = await services.connections.resolveConnection(target);
  showActivity(turn, emit, `正在调用 ${connection.name} (${connection.model})…`);
  return runEngineAssistantTurn({
    ...conversation,
    ...stream,
    userPrompt: [priorContext, userPrompt].filter(Boolean).join('\n\n'),
    connection,
    toolTable: BOOK_TOOL_TABLE,
    toolContext: asked.createToolContext(entry),
    signal: turn.controller.signal,
  });
}
