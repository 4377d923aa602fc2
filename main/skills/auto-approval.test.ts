import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { isSkillToolCallAutoApproved } from './auto-approval';

let cwd: string;
beforeEach(() => {
  cwd = temporaryFolder();
  mkdirSync(join(cwd, '.agents/skills/outline'), { recursive: true });
  writeFileSync(join(cwd, '.agents/skills/outline/SKILL.md'), '');
  writeFileSync(join(cwd, 'threads.json'), '');
  symlinkSync(cwd, join(cwd, '.agents/skills/link'));
});

const MANUAL = '.agents/skills/outline/SKILL.md';
const read = (path: string) => ({ kind: 'read', locations: [{ path }] });

test.each<[string, (cwd: string) => unknown]>([
  ['a manual', () => read(MANUAL)],
  ['its absolute path', (cwd) => read(join(cwd, MANUAL))],
  ['its address', (cwd) => read(pathToFileURL(join(cwd, MANUAL)).href)],
  ['the list of skills', () => read('.agents/skills')],
  ['a file that is not there', () => read('.agents/skills/x/y.md')],
  [
    'a search below the skills',
    () => ({ name: 'grep_search', rawInput: { SearchPath: '.agents/skills', Query: '爽点' } }),
  ],
  [
    'a pattern below the skills',
    () => ({ name: 'glob', rawInput: { path: '.agents/skills', pattern: 'references/**/*.{md,txt}' } }),
  ],
  ['arguments as JSON', () => ({ kind: 'READ', rawInput: JSON.stringify({ paths: [MANUAL] }) })],
  ['a skill by its name', () => ({ name: 'activate_skill', rawInput: { name: 'outline' } })],
])('the writer is not asked about %s', (_, call) => {
  expect(isSkillToolCallAutoApproved(cwd, call(cwd))).toBe(true);
});

test.each<[string, unknown]>([
  ['a way out of the skills', read('.agents/skills/../../threads.json')],
  ['another file', read('threads.json')],
  ['a link', read('.agents/skills/link/threads.json')],
  ['one good path of two', { kind: 'read', locations: [{ path: MANUAL }, { path: 'threads.json' }] }],
  ['a change', { kind: 'edit', locations: [{ path: MANUAL }] }],
  ['a tool that runs something', { ...read(MANUAL), name: 'run_read' }],
  ['an unknown tool', { name: 'look', rawInput: { path: MANUAL } }],
  ['a search everywhere', { name: 'grep_search', rawInput: { Query: 'x' } }],
  ['a pattern that leads out', { name: 'glob', rawInput: { path: '.agents/skills', pattern: '../../*' } }],
  ['a pattern in the home folder', { name: 'glob', rawInput: { path: '.agents/skills', pattern: '~/.ssh/*' } }],
  ['a pattern in a list', { name: 'glob', rawInput: { path: '.agents/skills', include: ['a', '/etc/*'] } }],
  ...['{.,x}./{.,x}./*', '{../,}{../,}*', '[.][.]/[.][.]/*', '\\.\\./\\.\\./*'].flatMap(
    (pattern): [string, object][] => [
      [`the pattern ${pattern}`, { name: 'glob', rawInput: { path: '.agents/skills', pattern } }],
      [`the path ${pattern}`, { kind: 'read', rawInput: { paths: [`.agents/skills/${pattern}`] } }],
    ],
  ),
  ['a skill that is not there', { name: 'activate_skill', rawInput: { name: 'link' } }],
  ['a skill by a path', { name: 'activate_skill', rawInput: { name: '../outline' } }],
  ['a list of arguments', { kind: 'read', rawInput: [MANUAL] }],
  ['broken arguments', { kind: 'read', rawInput: `{"path":"${MANUAL}"` }],
  ['no path in a list', { kind: 'read', rawInput: { path: MANUAL, paths: [] } }],
])('the writer is asked about %s', (_, call) => {
  expect(isSkillToolCallAutoApproved(cwd, call)).toBe(false);
});
