import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isAbsolutePath, splitPath } from '#shared/document-file';
import { isPlainObject, trimmedText } from '#shared/values';
import { attempt } from '../attempt';
import { assertNoSymlinkInChain, canonicalizePlannedPath, isSameOrInside } from '../files';
import { isLink } from './safe-paths';

/**
 * Agents ask before each tool they run. Reading the skills that were copied into their folder is harmless and
 * frequent, so the writer is not asked about that.
 */

/** A name with any of these words in it may do more than read. */
const DESTRUCTIVE_OR_EXEC_TOOL_RE =
  /write|edit|patch|replace|create|delete|remove|rm|move|rename|run|exec|command|shell|bash|powershell|cmd|terminal|spawn|fetch|http|curl/i;
const SKILL_ACTIVATION_TOOL_RE = /^(skill|(activate|load|read|use)_?skill)$/i;
const READONLY_SKILL_TOOL_RE =
  /^(read|read_?file|read_?many_?files|view_?file|view_file_outline|view_code_item|list_?dir|list_?directory|find_by_name|glob|grep_?search|ripgrep)$/i;

const PATH_INPUT_KEYS = [
  'Path',
  'path',
  'AbsolutePath',
  'absolutePath',
  'TargetFile',
  'targetFile',
  'file_path',
  'filePath',
  'DirectoryPath',
  'directoryPath',
  'SearchPath',
  'searchPath',
  'SearchDirectory',
  'searchDirectory',
  'dir',
  'uri',
];
const PATH_ARRAY_INPUT_KEYS = ['Paths', 'paths', 'SearchPaths', 'searchPaths', 'files'];
const SKILL_ID_KEYS = ['skill', 'name', 'skillName', 'skill_name', 'SkillName'];

/** Whether a request for permission only reads skills. Every path that it names has to pass. */
export function isSkillToolCallAutoApproved(cwd: string, toolCall: unknown): boolean {
  if (!cwd || !isPlainObject(toolCall)) return false;
  const name = trimmedText(toolCall.name) ?? '';
  const kind = trimmedText(toolCall.kind)?.toLowerCase();
  const reads = kind === 'read' || kind === 'search';
  if (kind && !reads) return false;
  if (name && DESTRUCTIVE_OR_EXEC_TOOL_RE.test(name)) return false;
  if (!reads && !READONLY_SKILL_TOOL_RE.test(name) && !SKILL_ACTIVATION_TOOL_RE.test(name)) return false;

  const paths = pathsOfCall(cwd, name, toolCall);
  return paths !== null && paths.length > 0 && paths.every((path) => isBelowSkills(cwd, path));
}

/** The paths that a tool call names; null when it cannot be told what it would read. */
function pathsOfCall(cwd: string, name: string, call: Record<string, unknown>): string[] | null {
  const paths: unknown[] = [];
  if (call.locations !== undefined) {
    if (!Array.isArray(call.locations)) return null;
    paths.push(...call.locations.map((location) => (isPlainObject(location) ? location.path : undefined)));
  }
  let input = call.rawInput;
  if (typeof input === 'string' && input.trim().startsWith('{')) {
    try {
      input = JSON.parse(input);
    } catch {
      return null;
    }
  }
  if (Array.isArray(input)) return null;
  if (typeof input === 'string' && input.trim()) paths.push(input);
  if (isPlainObject(input)) {
    for (const key of PATH_INPUT_KEYS) if (input[key] != null) paths.push(input[key]);
    for (const key of PATH_ARRAY_INPUT_KEYS) {
      const list = input[key];
      if (list == null) continue;
      if (!Array.isArray(list) || list.length === 0) return null;
      paths.push(...list);
    }
    if (leadsElsewhere(input)) return null;
    if (paths.length === 0 && SKILL_ACTIVATION_TOOL_RE.test(name)) paths.push(...manualOfSkill(cwd, input));
  }
  // Some tools expand patterns in a path, which may then lead elsewhere.
  const isPath = (path: unknown): path is string =>
    typeof path === 'string' && path.trim() !== '' && !isHiddenWayOut(path);
  return paths.every(isPath) ? paths.map((path) => path.trim()) : null;
}

function manualOfSkill(cwd: string, input: Record<string, unknown>): string[] {
  const key = SKILL_ID_KEYS.find((known) => input[known] != null);
  const id = trimmedText(key && input[key]) ?? '';
  const manual = `.agents/skills/${id}/SKILL.md`;
  return /^[A-Za-z0-9_-]+$/.test(id) && existsSync(join(cwd, manual)) ? [manual] : [];
}

/** A pattern, too, can lead out of the folder that the path names: `../../*` below the skills reads everything. */
function leadsElsewhere(input: Record<string, unknown>): boolean {
  const known = [...PATH_INPUT_KEYS, ...PATH_ARRAY_INPUT_KEYS];
  const others = Object.entries(input).filter(([key]) => !known.includes(key));
  return others.some(([, value]) => textsIn(value).some(isPathElsewhere));
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : value && typeof value === 'object' ? Object.values(value).flatMap(textsIn) : [];

const isPathElsewhere = (text: string) =>
  /^\s*(file:|~)/i.test(text) ||
  isAbsolutePath(text.trim()) ||
  splitPath(text.trim()).includes('..') ||
  isHiddenWayOut(text);

/** In a pattern, `{.,x}.`, `[.][.]` and `\.\.` mean ".." too. */
const isHiddenWayOut = (text: string) =>
  (text.includes('{') && text.split('.').length > 2) ||
  text
    .replace(/[\\[\]]/g, '')
    .split('/')
    .includes('..');

/** Whether a path lies in the agent's folder of skills, without a link on the way. It need not exist. */
function isBelowSkills(cwd: string, asked: string): boolean {
  const path = asked.includes('\0') ? null : localPath(asked);
  const root = resolve(cwd, '.agents/skills');
  if (path === null || isLink(root) || isLink(dirname(root))) return false;
  const lexical = resolve(cwd, path);
  const canonical = canonicalizePlannedPath(lexical);
  const canonicalRoot = canonicalizePlannedPath(root);
  const isBelowRoot = isSameOrInside(root, lexical);
  return (
    (isBelowRoot || isSameOrInside(canonicalRoot, lexical)) &&
    isSameOrInside(canonicalRoot, canonical) &&
    isFreeOfLinks(isBelowRoot ? root : canonicalRoot, lexical) &&
    isFreeOfLinks(canonicalRoot, canonical)
  );
}

/** Whether no link lies between the folder and the target. */
const isFreeOfLinks = (folder: string, target: string) =>
  attempt(() => assertNoSymlinkInChain(folder, target) ?? true) === true;

function localPath(path: string): string | null {
  if (!/^file:\/\//i.test(path)) return path;
  try {
    return fileURLToPath(path);
  } catch {
    return null;
  }
}
