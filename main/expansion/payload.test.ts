import { expect, test } from 'vitest';
import type { ExpansionGenerateRequest } from '#shared/records/expansion';
import { budgetMaterials, buildExpansionPayload, cleanContextSegment } from './payload';

function build(request: Partial<ExpansionGenerateRequest>) {
  const { json, maxOutputTokens } = buildExpansionPayload({
    requestId: 'a',
    chapterText: '',
    from: 0,
    to: 0,
    ...request,
  });
  return { maxOutputTokens, ...JSON.parse(json) };
}

test('sends the chapter around the gap without notes, links and front matter', () => {
  const chapterText = '---\ntitle: 夜\n---\n\n他见到[[林海|海哥]]。%%改%%((写雨夜))雨停了。[[青云宗]]';
  const from = chapterText.indexOf('((');
  expect(build({ chapterText, from, to: from + 7 })).toEqual({
    maxOutputTokens: 900,
    task: '(写雨夜)',
    workTitle: '未命名作品',
    chapterTitle: '未命名章节',
    chapter: { before: '他见到海哥。', after: '雨停了。青云宗', earlierTextOmitted: false, laterTextOmitted: false },
  });
});

test('shares the room of the chapter between both sides, also when the window has sent too much', () => {
  const { chapter } = build({
    cleanBefore: '前'.repeat(5200),
    cleanAfter: '后'.repeat(5200),
    chapterText: '字',
    from: 1,
    to: 1,
  });
  expect([chapter.before.length, chapter.after.length]).toEqual([3400, 1800]);
  expect(chapter).toMatchObject({ earlierTextOmitted: true, laterTextOmitted: true });
});

test.each([
  [{ promptOverride: ' 改过 ', prompt: '原来' }, '改过'],
  [{ promptOverride: ' ', prompt: '[[林海]]%%别说%%拔剑' }, '林海拔剑'],
  [{ prompt: '%%全是注%%' }, '%%全是注%%'],
  [{ chapterText: '(雨)', from: 1, to: 2 }, '雨'],
  [{ chapterText: '雨', from: Number.NaN, to: 99 }, '扩写当前片段'],
])('%o asks for %s', (request, task) => expect(build(request).task).toBe(task));

test('sends wishes only when there are any, and cut', () => {
  const wishes = {
    stylePrompt: '冷'.repeat(301),
    extraInstruction: ` ${'短'.repeat(201)}`,
    targetLength: 'long',
  } as const;
  expect(build(wishes)).toMatchObject({
    maxOutputTokens: 1800,
    styleRequirement: '冷'.repeat(300),
    extraInstruction: '短'.repeat(200),
    lengthRequirement: '约650至900个中文字，充分铺陈氛围、动作、对话与节奏推进。',
  });
  expect(Object.keys(build({ stylePrompt: ' ', extraInstruction: '', targetLength: 'default' }))).toHaveLength(5);
});

test('technique cards come after the materials, and also without them', () => {
  const card = { type: '写作技巧卡', title: ' ', text: `---\na: b\n---\n${'技'.repeat(2500)}` };
  const materials = [card, { type: '角色', title: '林海', text: '剑客' }, card, card, card];
  const { materials: sent } = build({ materials });
  expect(
    sent.map(({ type, title, text }: { type: string; title: string; text: string }) => [type, title, text.length]),
  ).toEqual([
    ['角色', '林海', 2],
    ['写作技巧卡', '写作技巧卡', 2401],
    ['写作技巧卡', '写作技巧卡', 2401],
    ['写作技巧卡', '写作技巧卡', 1124],
  ]);
  expect(build({ materials, useMaterials: false }).materials).toHaveLength(3);
});

test('materials end with the first that would hardly fit', () => {
  const material = { type: '设定', title: '题', text: '长'.repeat(720) };
  const sent = budgetMaterials([
    { ...material, selected: false },
    ...Array(4).fill(material),
    { ...material, title: '长'.repeat(400) },
    { ...material, text: '短' },
  ]);
  expect(sent.map(({ text }) => text.length)).toEqual([720, 720, 720, 720, 306]);
  expect(budgetMaterials([{ name: '', kind: 'outline', excerpt: '线索' }])).toEqual([
    { type: '大纲', title: '参考资料', text: '线索' },
  ]);
  const title = '题'.repeat(105);
  expect(budgetMaterials([...Array(4).fill({ ...material, title }), { ...material, text: '短' }])).toHaveLength(4);
});

test('cleans only what a reader does not see', () => {
  expect(cleanContextSegment(' 一\r\n\r\n\r\n二%%注\n注%%[[a|b]][[c]] ')).toBe(' 一\n\n二bc ');
});
