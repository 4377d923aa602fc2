import type { AssistantMessage, AssistantSendPayload, ModeSpec } from '#shared/records/assistant';
import type { BookEntry } from '../entry';
import { closeAgent } from '../entry-state';
import type { AssistantServices, HistoryMessage } from '../given';
import type { AssistantModeStore } from '../modes';
import { buildHandoffContext, earlierTurns, formatHistoryMessages } from '../prompts';
import { buildTargetIdentity, type ResolvedAssistantTarget, resolveAssistantTarget } from '../targets';
import { deriveThreadTitle, NEW_THREAD_TITLE } from '../threads';
import { handoffNote, writersMessage } from './messages';

/** The writer's message as it stands in its thread, and who shall answer it. */
export interface Question {
  mode: ModeSpec;
  resolved: ResolvedAssistantTarget;
  /**
   * Tells a model that it takes over from another one, or what was said before the history begins; empty otherwise. Not
   * for an agent that stays, which knows the conversation.
   */
  priorContext: string;
  historyMessages: HistoryMessage[];
  /** Puts the answer into the thread, with the note that another model has given it. */
  answerWith(answer: AssistantMessage): void;
}

interface Asked {
  services: AssistantServices;
  modes: AssistantModeStore;
  entry: BookEntry;
  payload: AssistantSendPayload;
  text: string;
}

/** Stores the message first of all. From here on it is safe, whatever becomes of the answer. */
export async function storeQuestion({ services, modes, entry, payload, text }: Asked): Promise<Question> {
  const { store, ledger } = entry;
  const thread = store.getActiveThread();
  const earlier = ledger.withPathsOfNow(thread.messages);
  const { lastTargetSignature, lastTargetLabel, compactedSummary } = thread;
  const resolved = await resolveAssistantTarget(services);
  const { signature, label } = buildTargetIdentity(resolved);
  if (lastTargetSignature && lastTargetSignature !== signature) {
    await closeAgent(entry);
    thread.acpSessionId = null;
  }
  const handoff = buildHandoffContext({
    previousTargetSignature: lastTargetSignature,
    previousTargetLabel: lastTargetLabel,
    nextTargetSignature: signature,
    nextTargetLabel: label,
    messages: earlier,
    compactedSummary,
  });

  thread.modeId = modes.getMode(payload.modeId)?.id ?? thread.modeId;
  const asked = writersMessage(text, payload);
  thread.messages.push(asked);
  if (thread.title === NEW_THREAD_TITLE) thread.title = deriveThreadTitle(text);
  store.saveThread(thread);
  return {
    mode: modes.getModeOrDefault(thread.modeId),
    resolved,
    priorContext: handoff?.handoffXml ?? earlierTurns(earlier),
    historyMessages: formatHistoryMessages(handoff?.retainedMessages ?? earlier, compactedSummary),
    answerWith(answer) {
      if (handoff) thread.messages.splice(thread.messages.indexOf(asked), 0, handoffNote(handoff, label));
      thread.messages.push(answer);
      thread.lastTargetSignature = signature;
      thread.lastTargetLabel = label;
      store.saveThread(thread);
    },
  };
}
