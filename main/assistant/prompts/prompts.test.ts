/*
 * Tests the texts that go to a model: the system prompt, the history, the excerpt of the open
 * document and the prompt of one turn. Most tests write real files into a temporary book and read
 * them through the book adapter, so limits and path rules are checked on what is truly on disk.
 * Many inputs lie just past a limit, or put a character of two code units across it, to show where
 * a text is cut.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { AssistantMessage } from '#shared/records/assistant';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { VaultBookAdapter } from '../../book';
import { formatHistoryMessages } from './history';
import { buildActiveDocumentExcerpt } from './open-document';
import { buildBookSystemPrompt } from './system-prompt';
import { buildUserTurnPrompt } from './user-prompt';

let book: string;
/**
 * Makes the folders on the way, so a test can name any path in the book.
 */
const write = (relPath: string, text: string) => {
  mkdirSync(dirname(join(book, relPath)), { recursive: true });
  writeFileSync(join(book, relPath), text);
};
/**
 * Builds a new adapter for each call, so files written earlier in the test are seen. `over`
 * replaces single options.
 */
const system = (over = {}) =>
  buildBookSystemPrompt({ bookTitle: '雾港', adapter: new VaultBookAdapter(book), enabledSkills: [], ...over });
/**
 * The leading digits of the rules under a heading, up to the next blank line. A gap in the
 * numbering would show at once, as in "1245".
 */
const numbersOf = (prompt: string, heading: string) =>
  prompt.split(heading)[1]!.split('\n\n')[0]!.match(/^\d/gm)!.join('');

// Each test has its own book with an empty chapter folder, so no file passes from one test to the
// next.
beforeEach(() => {
  book = join(temporaryFolder(), '雾港');
  mkdirSync(join(book, '正文'), { recursive: true });
});

test('the system prompt tells what the book holds, within limits', () => {
  const empty = system();
  expect(empty).toMatch(/^你是《雾港》的 岫檀铃 创作助手/);
  expect(empty).toContain('# 本书创作记忆');
  expect(empty).toContain('（共 0 份）：\n（暂无设定文件）');
  expect(empty).not.toContain('最近创作日志');
  expect(empty).toContain('`正文/` 目录严格只读');

  // The last character takes two code units, so the text has 4001 and the limit of 4000 falls
  // inside that character. It must be left out whole.
  write('AGENTS.md', `${'记'.repeat(3999)}𠮷`);
  // From 10 to 84 there are 75 files, of which 60 are listed. Two digits throughout keep the order
  // of names and of numbers the same.
  for (let count = 10; count < 85; count++) write(`设定/${count}.md`, '---\naliases: [雾, 港]\n---\n');
  const adapter = new VaultBookAdapter(book);
  // The three newest entries hold over 2700 characters, more than the log may show. The end of day
  // 7 must survive the cut, and day 4 must not appear at all.
  for (let day = 1; day <= 7; day++) adapter.appendLog({ title: `第${day}天`, content: `${'写'.repeat(900)}。${day}` });
  const full = system({ manuscriptWriteEnabled: true });
  expect(full).toContain(`${'记'.repeat(3999)}\n（以上只是开头`);
  expect(full.match(/^- 设定.*/gm)).toHaveLength(60);
  expect(full).toContain('（共 75 份）：\n- 设定/10.md [setting] (aliases: 雾, 港)');
  expect(full).toContain('最近创作日志（最新 3 条）');
  expect(full).not.toContain('第4天');
  expect(full).toContain('。7');
  expect(full).toContain('受控正文改写已授权');
  expect(system({ manuscriptBlockedByChannel: true })).toContain('无法在驱动层禁用原生写');
});

test('skills, mode and knowledge rules come in when there are any', () => {
  const skill = { id: 's', name: '名', description: '述', files: ['SKILL.md', 'references/a.md'] };
  const prompt = system({ enabledSkills: [skill], hasConnectors: true });
  expect(prompt).toContain('- s (名): 述 [主手册: .agents/skills/s/SKILL.md | 可按需精读 references: references/a.md]');
  // Connectors alone bring in the knowledge rules, with one rule more than a knowledge base alone.
  expect(numbersOf(prompt, '【本地知识库优先输出准则】')).toBe('12345');
  expect(numbersOf(system({ hasKnowledgeBase: true }), '【本地知识库优先输出准则】')).toBe('1234');
  expect(system()).not.toContain('本地知识库优先输出准则');
  const general = system({ adapter: null });
  expect(general).toContain('当前未绑定具体小说作品目录');
  // Without a book there is no list of rules, so the handoff guidance must come in as a block of
  // its own, and just once.
  expect(general.match(/handoff_context/g)).toHaveLength(1);
  expect(general).not.toContain('创作协作与安全边界准则');
});

test('a long document is shown in whole lines around the cursor', () => {
  const lines = Array.from({ length: 400 }, (_, index) => `${index + 1}`.padEnd(19, '字'));
  const shown = buildActiveDocumentExcerpt(lines.join('\r\n'), 200);
  expect(shown).toMatchObject({ startLine: 125, endLine: 274 });
  expect(shown.excerpt.length).toBeLessThanOrEqual(3000);
  expect(buildActiveDocumentExcerpt(lines.join('\n'), -4).startLine).toBe(1);
  expect(buildActiveDocumentExcerpt(lines.join('\n'), 9999).endLine).toBe(400);
  // An odd limit of 3001 leaves one unit over after 1500 characters of two units each. Half a
  // character must not be shown.
  expect(buildActiveDocumentExcerpt('𠮷'.repeat(2500), 1, 3001).excerpt).toBe('𠮷'.repeat(1500));
  const activeDocument = { relPath: '正文/1.md', content: lines.join('\n'), cursorLine: 1, dirty: false };
  const prompt = buildUserTurnPrompt(null, { text: '这章怎么样', activeDocument }, []);
  expect(prompt).toMatch(/字\n\n（以上只是光标附近的部分，其余没有附上）\n\n这章怎么样$/);
  const newChapter = { relPath: '正文/2.md', content: '\n', dirty: false };
  expect(buildUserTurnPrompt(null, { text: '写这一章', activeDocument: newChapter }, [])).toBe(
    '【当前打开文档：正文/2.md（还是空白）】\n\n写这一章',
  );
  // The cursor is on the empty second line, and the first is too long to join it. The excerpt is
  // empty although the document is not, so it must not be called blank.
  const longParagraph = { relPath: '正文/3.md', content: `${'字'.repeat(3500)}\n`, cursorLine: 2, dirty: false };
  expect(buildUserTurnPrompt(null, { text: '这章怎么样', activeDocument: longParagraph }, [])).not.toContain('空白');
  expect(buildActiveDocumentExcerpt('a\nb', undefined)).toEqual({
    excerpt: 'a\nb',
    startLine: 1,
    endLine: 2,
    isPart: false,
  });
});

test('the prompt of a turn puts everything before the writer’s text', () => {
  const names = ['甲', '乙', '丙', '丁', '戊'];
  for (const name of names) write(`人物/${name}.md`, name.repeat(6000));
  const missing = Array.from({ length: 9 }, (_, index) => `人物/没有${index}.md`);
  // The first path is the fourth from last written with a backslash, hmm.
  const mentions = ['人物\\甲.md', ...missing, '../x.md', ...names.map((name) => `人物/${name}.md`)];
  const attachments = [
    { relPath: '正文/1.md', startLine: 2, endLine: 3, text: '选中' },
    { relPath: '参考书架', startLine: 0, endLine: 0, text: ' ' },
    ...Array.from({ length: 7 }, (_, index) => ({ relPath: `q${index}`, startLine: 0, endLine: 0, text: 'x' })),
  ];
  // Brackets and the line break in the path become spaces, so it cannot end its heading. Two lines
  // that start at 41 give L41-42.
  const activeDocument = { relPath: '正文/【1】\n.md', content: 'a\nb', startLine: 41, dirty: true };
  const adapter = new VaultBookAdapter(book);
  const sections = buildUserTurnPrompt(adapter, { text: ' 问 ', mentions, attachments, activeDocument }, [
    ' handoff ',
    'map',
    '',
    'hints',
  ]).split('\n\n');
  expect(sections.slice(0, 4)).toEqual([
    'handoff',
    'map',
    'hints',
    '【当前打开文档：正文/ 1  .md (L41-42 · 未保存缓冲区)】\na\nb',
  ]);
  const cut = (chars: number) => `（以上只是开头 ${chars} 字，其余没有附上）`;
  // Long runs of one character are replaced by their length to keep the expectation readable. The
  // budget of 14,000 gives 4000 to three files, 2000 to the fourth and nothing to the fifth, whose
  // empty text leaves a blank line that splits its section in two.
  expect(sections.slice(4, 10).map((section) => section.replace(/(.)\1{1000,}/, ({ length }) => `${length}`))).toEqual([
    `【@提及文件：人物/甲.md】\n4000\n${cut(4000)}`,
    `【@提及文件：人物/乙.md】\n4000\n${cut(4000)}`,
    `【@提及文件：人物/丙.md】\n4000\n${cut(4000)}`,
    `【@提及文件：人物/丁.md】\n2000\n${cut(2000)}`,
    '【@提及文件：人物/戊.md】',
    cut(0),
  ]);
  expect(sections.slice(10)).toEqual([
    '【引用选区：正文/1.md:L2-3】\n选中',
    ...['q0', 'q1', 'q2', 'q3', 'q4', 'q5', 'q6'].map((name) => `【引用选区：${name}】\nx`),
    '问',
  ]);
});

test('the history is what was said last, and a summary of the rest', () => {
  // Every fifth message is from the system. The history leaves these out, so the twelve it keeps
  // reach back to 16 without 20 and 25.
  const chat = (index: number): AssistantMessage => ({
    id: `${index}`,
    kind: index % 5 === 0 ? 'system' : 'chat',
    role: index % 5 === 0 ? 'system' : index % 2 ? 'user' : 'assistant',
    text: `${index}`,
    createdAt: '',
  });
  const messages = Array.from({ length: 30 }, (_, index) => chat(index));
  messages[27]!.attachments = [{ filePath: 'a.md', startLine: 1, endLine: 2, preview: '灯\n灭了' }];
  const change = { relPath: '大纲/总纲.md', addedLines: 3, removedLines: 1 };
  messages[28]!.fileChanges = [
    { ...change, undone: true },
    { ...change, undone: false },
  ] as never;
  const history = formatHistoryMessages(messages, ' 此前 ');
  // A summary adds two messages in front, itself and a reply to it, and does not count towards the
  // twelve.
  expect(history.map(({ content }) => content)).toEqual([
    '[历史对话压缩摘要]\n此前',
    '已了解上述历史创作背景与已确认决定。',
    ...['16', '17', '18', '19', '21', '22', '23', '24', '26'],
    '27\n[附带选区: a.md:1-2，开头是“灯 灭了”]',
    '28\n[本轮变更: 大纲/总纲.md(+3/-1,已撤回), 大纲/总纲.md(+3/-1)]',
    '29',
  ]);
  expect(formatHistoryMessages(messages, '  ')).toHaveLength(12);
});

test('of a long answer the beginning and the end are kept, and the last one as a whole', () => {
  const text = `开头${'雨'.repeat(9000)}结尾`;
  const answer: AssistantMessage = { id: '', kind: 'chat', role: 'assistant', text, createdAt: '' };
  expect(formatHistoryMessages([answer], '')[0]!.content).toBe(text);
  // The same answer is shortened as soon as another message follows it.
  const { content } = formatHistoryMessages([answer, { ...answer, text: '好' }], '')[0]!;
  expect(content).toMatch(/^开头雨+\n（中间部分没有附上）\n雨+结尾$/);
  expect(content.length).toBeLessThan(4020);
});
