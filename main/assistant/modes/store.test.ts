/*
 * Checks the store of creation modes against a file in a temporary folder. Each test gets a new
 * store on a path where nothing exists yet, saves, changes or deletes modes, and reads them back
 * through the same store. One test puts a file there first, to see what becomes of content the
 * store cannot use.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { SaveModePayload } from '#shared/records/assistant';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { BUILTIN_PRESET_SKILL_IDS } from '../../skills';
import { AssistantModeStore } from './store';

let path: string;
let store: AssistantModeStore;
/**
 * The least that can be saved. Without an id the store adds a new mode.
 */
const mode = (over: Partial<SaveModePayload> = {}): SaveModePayload => ({
  name: '润色',
  icon: 'feather',
  roleDirective: '只改语病',
  ...over,
});
const custom = () => store.listModes().filter(({ builtIn }) => !builtIn);

beforeEach(() => {
  path = join(temporaryFolder(), 'assistant-modes.json');
  store = new AssistantModeStore(path);
});

test('five modes are built in, each with its skill and its opening sentence', () => {
  const modes = store.listModes();
  expect(modes.map(({ id }) => id)).toEqual(['free', 'topic', 'outline', 'character', 'plot']);
  // Compares the order too: the skills must stand in the order of the modes that bind them.
  expect(modes.flatMap(({ boundSkillIds }) => boundSkillIds)).toEqual(BUILTIN_PRESET_SKILL_IDS);
  for (const { name, roleDirective, starterPrompts } of modes) {
    expect(roleDirective).toMatch(new RegExp(`^你当前处于「${name}」(通用|专项)模式。`));
    expect(starterPrompts).toHaveLength(3);
  }
  expect(store.getModeOrDefault('gone').id).toBe('free');
  // Reading alone must not create the file.
  expect(existsSync(path)).toBe(false);
});

test('a built-in mode can be changed and restored', () => {
  const shipped = store.getMode('topic')!;
  // The id is trimmed, and the unknown icon gives way to the shipped one. A missing description
  // keeps the shipped text, but an empty list of starter prompts stays empty.
  const changed = store.saveMode({ ...mode({ id: ' topic ' }), icon: 'none' as 'book', starterPrompts: [] });
  expect(changed).toMatchObject({
    name: '润色',
    icon: shipped.icon,
    description: shipped.description,
    boundSkillIds: [],
    starterPrompts: [],
    builtIn: true,
  });
  expect(store.getMode('topic')).toEqual(changed);
  expect(store.saveMode(mode({ id: 'topic', description: '' })).description).toBe('');
  expect(() => store.deleteCustomMode('topic')).toThrow('内置创作模式不可删除');
  expect(() => store.resetBuiltinMode('custom-1')).toThrow('找不到内置创作模式: custom-1');
  // A store on a path without a file shows the modes as shipped, which is what the reset must
  // return.
  expect(store.resetBuiltinMode('topic')).toEqual(new AssistantModeStore(`${path}.none`).listModes());
});

test('own modes are added, replaced in their place and deleted', () => {
  const first = store.saveMode(mode());
  const second = store.saveMode(mode());
  expect(first.id).toMatch(/^custom-[\da-f]{8}$/);
  // The line break becomes a space and the 60 characters are cut to 40. The mode keeps its place
  // before the second.
  store.saveMode(mode({ id: first.id, name: '一\n二'.padEnd(60, '三') }));
  expect(custom().map(({ id, name }) => [id, name.length])).toEqual([
    [first.id, 40],
    [second.id, 2],
  ]);
  for (const id of ['-a', 'a'.repeat(49)]) expect(() => store.saveMode(mode({ id }))).toThrow('创作模式标识无效');
  expect(() => store.saveMode(mode({ name: ' \n' }))).toThrow('创作模式名称不能为空');
  expect(() => store.saveMode(mode({ roleDirective: '' }))).toThrow('创作模式角色指令不能为空');
  expect(() => store.saveMode(mode({ boundSkillIds: ['../x'] }))).toThrow('技能包标识不合法: ../x');
  expect([store.deleteCustomMode(first.id), store.deleteCustomMode(first.id)]).toEqual([true, false]);

  // One own mode is left, and 39 more make 40. The next new one fails, while replacing one, as
  // below, still works because the number stays the same.
  for (let count = 1; count < 40; count++) store.saveMode(mode());
  expect(() => store.saveMode(mode())).toThrow('已达上限（40 个）');
  store.saveMode(mode({ id: second.id, name: '新' }));
  expect(custom()[0]!.name).toBe('新');
});

test('starter prompts are short, distinct and at most six', () => {
  const starterPrompts = ['a', ' a ', '长'.repeat(200), 'b', 'c', 'd', 'e', 'f'];
  // The trimmed ' a ' equals the first entry, which leaves seven distinct prompts, and the cut to
  // six drops 'f'.
  expect(store.saveMode(mode({ starterPrompts })).starterPrompts).toEqual(['a', '长'.repeat(160), 'b', 'c', 'd', 'e']);
});

test('a file of a newer version is copied before it is replaced', () => {
  const newer = JSON.stringify({ version: 2, customModes: [{ id: 'x', name: 'x', roleDirective: 'x' }] });
  writeFileSync(path, newer);
  expect(custom()).toEqual([]);
  store.saveMode(mode());
  // The first save has already replaced the newer file, so this one must not make another copy.
  store.saveMode(mode());
  expect(custom()).toHaveLength(2);
  const copies = readdirSync(dirname(path)).filter((name) => name.includes('.bad-'));
  expect(copies.map((name) => readFileSync(join(dirname(path), name), 'utf8'))).toEqual([newer]);
});
