import { randomUUID } from 'node:crypto';
import type { PermissionPrompt } from '#shared/records/assistant';
import { shorten } from '#shared/text/cut';
import { isPlainObject, isText, trimmedText } from '#shared/values';
import {
  type AcpPermissionOutcome,
  type AcpPermissionRequest,
  checkAcpManuscriptGuard,
  hasMutatingOrShellRawInput,
} from '../../agents';
import { isSkillToolCallAutoApproved } from '../../skills';
import type { BookEntry, Emit, RunningTurn } from '../entry';
import { promptsOf } from '../runtime-state';

const MAX_PREVIEW_CHARS = 260;
/** No system runs a longer command. */
const MAX_INPUT_CHARS = 200_000;

/**
 * Decides what an agent may do with tools of its own. Nobody is asked about the manuscript, which is refused, nor about
 * reading the skills that the agent was given. Everything else waits for the writer.
 */
export async function evaluateAcpPermission(
  entry: Pick<BookEntry, 'bookRoot' | 'store' | 'turn'>,
  turn: RunningTurn,
  request: AcpPermissionRequest,
  emit: Emit,
): Promise<AcpPermissionOutcome> {
  // The agent's driver asks this too, but who may answer yes does not rely on that.
  const guard = checkAcpManuscriptGuard(request, entry.bookRoot);
  if (guard.blocked) return guard.outcome;

  const { toolCall = {}, options = [] } = request;
  const once = options.find(({ kind }) => kind === 'allow_once');
  if (
    once &&
    !hasMutatingOrShellRawInput(toolCall.rawInput) &&
    isSkillToolCallAutoApproved(entry.store.sessionDir, toolCall)
  ) {
    return { outcome: 'selected', optionId: once.optionId };
  }

  // An agent that stays may ask after its answer has ended. The writer could not answer, and the agent would wait.
  if (entry.turn !== turn) return { outcome: 'cancelled' };
  const prompt = promptFor(toolCall, options);
  return new Promise((resolve) => {
    turn.permissions.set(prompt.id, { prompt, options: prompt.options, resolve });
    emit({ type: 'permission', bookKey: turn.bookKey, permissions: promptsOf(turn) });
  });
}

function promptFor(
  { title, name, locations, rawInput, content }: NonNullable<AcpPermissionRequest['toolCall']>,
  options: PermissionPrompt['options'],
): PermissionPrompt {
  const toolName = trimmedText(name);
  const targetPath = locations?.[0]?.path;
  const input = rawInput === undefined ? shownIn(content) : textOf(rawInput);
  return {
    id: randomUUID(),
    title: trimmedText(title) ?? toolName ?? '工具执行权限请求',
    ...(toolName && { toolName }),
    ...(targetPath && { targetPath }),
    ...(input && { inputPreview: shorten(input, MAX_PREVIEW_CHARS) }),
    // Behind a harmless beginning, a command may go on with anything.
    ...(input.length > MAX_PREVIEW_CHARS && { input: shorten(input, MAX_INPUT_CHARS) }),
    options: options.map(({ optionId, name, kind }) => ({ optionId, name, kind })),
  };
}

const shownIn = (content: unknown): string =>
  (Array.isArray(content) ? content : [])
    .map((part) => Object(Object(part).content).text ?? Object(part).newText)
    .filter(isText)
    .join('\n');

/** What would be run or written comes first, because a model could hide it behind a long description. */
function textOf(rawInput: unknown): string {
  const fields = Object.entries(isPlainObject(rawInput) ? rawInput : {});
  const decisive = fields.filter(([key]) => hasMutatingOrShellRawInput({ [key]: '' }));
  return JSON.stringify(decisive.length > 0 ? Object.fromEntries([...decisive, ...fields]) : rawInput);
}
