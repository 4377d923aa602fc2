import { join, resolve, sep } from 'node:path';
import { MANUSCRIPT_DIR_NAME } from '#shared/book-folder';
import type { PermissionOption } from '#shared/records/assistant';
import { attempt } from '../../attempt';
import { canonicalizePlannedPath } from '../../files';
import type { AcpPermissionOutcome, AcpPermissionRequest } from '../driver';

/**
 * Keeps agents from touching the manuscript with tools of their own. Nobody is asked then; the writer lets an agent
 * write chapters only through the book's tools. Every agent names its tools as it likes, so these lists are wide,
 * and what can't be judged counts as a change.
 */

const READ_ONLY_PATTERN = /^(read|view|get|list|ls|glob|find|search|grep|cat|head|tail)/i;
const MUTATING_OR_SHELL_PATTERN =
  /^(write|edit|multi_?edit|patch|delete|remove|unlink|rm|mv|move|rename|cp|copy|create|mkdir|truncate|chmod|chown|bash|sh|shell|exec|run_command|terminal|notebook_edit|fs_write|file_write)/i;
const SHELL_OR_AMBIGUOUS_PATTERN = /^(bash|sh|shell|exec|execute|run_command|terminal|other|unknown)$/i;
const SHELL_WORDS = /shell|bash|terminal|exec|run_command/i;
const NOT_READ_ONLY_WORDS = /write|edit|delete|move|rename|patch|shell|bash|terminal|exec/i;
const CHANGE_WORDS = /copy|write|edit|delete|move|rename|patch|shell|bash|terminal|exec/i;

const MUTATING_OR_SHELL_KEY_SET = new Set([
  'command',
  'cmd',
  'script',
  'commandline',
  'shell',
  'content',
  'new_str',
  'new_string',
  'newtext',
  'replacement',
  'patch',
  'diff',
  'edits',
  'write',
  'overwrite',
]);

/** The folder's name as a part of a path, or as a word of a command. */
const MANUSCRIPT_TOKEN = new RegExp(`(^|[\\s"'\`=:/<>;&|([{,.])${MANUSCRIPT_DIR_NAME}($|[\\s"'\`/<>;&|)\\]},.])`);

const MAX_TEXTS = 200;
/** Longer texts are no paths but, say, what is to be written. To look for each folder in them would take minutes. */
const MAX_PATH_CHARS = 4096;

type GuardAnswer = { blocked: false } | { blocked: true; outcome: AcpPermissionOutcome };

/** Fails when the agent sent other types than the protocol has; the request must not be allowed then. */
export function checkAcpManuscriptGuard(params: AcpPermissionRequest, bookRoot?: string | null): GuardAnswer {
  const { toolCall, options } = params;
  if (!toolCall) return { blocked: false };
  const name = trimmed(toolCall.name);
  const kind = trimmed(toolCall.kind);
  const title = trimmed(toolCall.title);
  const isAny = (pattern: RegExp) => pattern.test(kind) || pattern.test(name);
  const described = `${kind} ${name} ${title}`;
  const changesByInput = hasMutatingOrShellRawInput(toolCall.rawInput);
  const startsAsChange = isAny(MUTATING_OR_SHELL_PATTERN);

  const isReadOnly =
    !changesByInput && isAny(READ_ONLY_PATTERN) && !startsAsChange && !NOT_READ_ONLY_WORDS.test(described);
  if (isReadOnly) return { blocked: false };
  const isShell = changesByInput || isAny(SHELL_OR_AMBIGUOUS_PATTERN) || SHELL_WORDS.test(`${kind} ${name}`);
  if (!isShell && !startsAsChange && !CHANGE_WORDS.test(described)) return { blocked: false };

  const candidates = [title, ...(toolCall.locations ?? []).map(({ path }) => path)].filter(Boolean);
  collectStrings(toolCall.rawInput, candidates);
  const blocked = candidates.some(
    (text) => (isShell && text.includes(MANUSCRIPT_DIR_NAME)) || pathTouchesManuscript(text, bookRoot),
  );
  return blocked ? { blocked, outcome: selectRejectOutcome(options) } : { blocked };
}

/** Throws for anything but a text, which the caller relies on. */
const trimmed = (text: string | undefined) => (text ?? '').trim();

/** Refuses for good where the agent offers that, else this once. */
export function selectRejectOutcome(options: readonly PermissionOption[] = []): AcpPermissionOutcome {
  const option = ['reject_always', 'reject_once']
    .map((wanted) => options.find(({ kind }) => kind === wanted))
    .find(Boolean);
  return option ? { outcome: 'selected', optionId: option.optionId } : { outcome: 'cancelled' };
}

/** Whether the arguments of a tool contain something to write or to run. What is too large to judge does. */
export function hasMutatingOrShellRawInput(rawInput: unknown): boolean {
  let keysLeft = 100;
  const changes = (value: unknown, depth: number): boolean => {
    if (value === undefined || value === null) return false;
    if (depth > 6 || keysLeft <= 0) return true;
    if (typeof value === 'string') {
      if (!/^\s*[{[]/.test(value)) return false;
      const parsed: unknown = attempt(() => JSON.parse(value));
      return parsed === undefined || changes(parsed, depth + 1);
    }
    if (Array.isArray(value)) return value.length > 30 || value.some((item) => changes(item, depth + 1));
    if (typeof value !== 'object') return false;
    return Object.entries(value).some(([key, member]) => {
      if (keysLeft <= 0) return true;
      keysLeft -= 1;
      const isGiven = member !== undefined && member !== null;
      return (isGiven && MUTATING_OR_SHELL_KEY_SET.has(key.toLowerCase())) || changes(member, depth + 1);
    });
  };
  return changes(rawInput, 0);
}

function collectStrings(value: unknown, into: string[], depth = 0): void {
  if (depth > 10 || into.length >= MAX_TEXTS) return;
  if (typeof value === 'string') {
    if (value.trim()) into.push(value);
  } else if (Array.isArray(value)) {
    for (const item of value.slice(0, 60)) collectStrings(item, into, depth + 1);
  } else if (value && typeof value === 'object') {
    for (const member of Object.values(value)) collectStrings(member, into, depth + 1);
  }
}

function pathTouchesManuscript(text: string, bookRoot: string | null | undefined): boolean {
  const path = text.replaceAll('\\', '/');
  if (MANUSCRIPT_TOKEN.test(path)) return true;
  if (!bookRoot) return false;
  const isInside = attempt(() => {
    const manuscript = canonicalizePlannedPath(join(bookRoot, MANUSCRIPT_DIR_NAME));
    const written = resolve(bookRoot, path);
    const real = written.length > MAX_PATH_CHARS ? written : canonicalizePlannedPath(written);
    return [written, real].some((candidate) => candidate === manuscript || candidate.startsWith(manuscript + sep));
  });
  return isInside === true;
}
