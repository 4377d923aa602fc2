import { randomUUID } from 'node:crypto';
import type { ThreadMeta, ThreadRecord } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { isPlainObject, trimmedText, withoutUndefined } from '#shared/values';
import { isSafeThreadId } from './thread-files';

export const NEW_THREAD_TITLE = '新对话';
export const DEFAULT_ASSISTANT_MODE_ID = 'free';

const MAX_DERIVED_TITLE_CHARS = 24;

/** What a thread may begin with; everything else gets the value of a new one. */
export function createThreadRecord(known: Partial<ThreadRecord> = {}): ThreadRecord {
  const now = new Date().toISOString();
  return withoutUndefined({
    id: known.id ?? randomUUID(),
    title: trimmedText(known.title) ?? NEW_THREAD_TITLE,
    createdAt: now,
    updatedAt: now,
    modeId: trimmedText(known.modeId) ?? DEFAULT_ASSISTANT_MODE_ID,
    modelId: known.modelId || undefined,
    lastTargetSignature: known.lastTargetSignature || undefined,
    lastTargetLabel: known.lastTargetLabel || undefined,
    acpSessionId: known.acpSessionId ?? null,
    compactedSummary: known.compactedSummary ?? '',
    messages: known.messages ?? [],
  });
}

/** Makes a whole thread of what its file holds. Messages are taken as they are, because only this program writes them. */
export function threadFromFile(id: string, stored: Record<string, unknown>): ThreadRecord {
  const { title, createdAt, updatedAt, acpSessionId, compactedSummary, messages } = stored as Partial<ThreadRecord>;
  const thread = createThreadRecord({
    ...(stored as Partial<ThreadRecord>),
    id,
    acpSessionId: acpSessionId ?? null,
    compactedSummary: compactedSummary ?? '',
    messages: Array.isArray(messages) ? messages : [],
  });
  return {
    ...thread,
    title: title ?? NEW_THREAD_TITLE,
    createdAt: createdAt ?? thread.createdAt,
    updatedAt: updatedAt ?? thread.updatedAt,
  };
}

export const metaOf = ({ id, title, createdAt, updatedAt, messages, modelId }: ThreadRecord): ThreadMeta =>
  withoutUndefined({ id, title, createdAt, updatedAt, messageCount: messages.length, modelId });

export interface ThreadIndex {
  activeThreadId: string;
  /** Newest first. */
  threads: ThreadMeta[];
}

/** Null when the file names no thread. */
export function indexFromFile(stored: unknown): ThreadIndex | null {
  const listed = isPlainObject(stored) && Array.isArray(stored.threads) ? stored.threads : [];
  const threads = listed.filter((meta): meta is ThreadMeta => isPlainObject(meta) && isSafeThreadId(meta.id));
  if (threads.length === 0) return null;
  const { activeThreadId } = stored as Partial<ThreadIndex>;
  const active = threads.find(({ id }) => id === activeThreadId) ?? threads[0]!;
  return { activeThreadId: active.id, threads };
}

/** A name for a thread: the beginning of what the writer said first. */
export const deriveThreadTitle = (text: string) => cutText(oneLine(text), MAX_DERIVED_TITLE_CHARS);

export const oneLine = (text: string) => text.trim().replace(/\s+/g, ' ');
