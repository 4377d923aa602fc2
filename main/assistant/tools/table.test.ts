/*
 * Checks that the table of tools and the table of labels agree, and that labels survive malformed
 * arguments.
 */
import Ajv from 'ajv';
import { expect, test } from 'vitest';
import { getToolDisplayMeta } from './labels';
import { BOOK_MCP_TOOLS } from './table';

test('models are offered 32 tools, of which nine write', () => {
  expect(BOOK_MCP_TOOLS).toHaveLength(32);
  expect([BOOK_MCP_TOOLS[0]!.name, BOOK_MCP_TOOLS.at(-1)!.name]).toEqual(['book_list_files', 'web_search']);
  expect(BOOK_MCP_TOOLS.filter(({ readOnlyHint }) => !readOnlyHint).map(({ name }) => name)).toEqual([
    'book_write_file',
    'book_patch_file',
    'memory_write',
    'log_append',
    'board_write',
    'board_patch',
    'card_create',
    'card_update',
    'card_delete',
  ]);
  expect(BOOK_MCP_TOOLS[0]!.inputSchema).toEqual({ type: 'object', properties: {}, additionalProperties: false });
  // In strict mode Ajv also throws on keywords it does not know, so a misspelt one in a schema
  // fails here.
  const ajv = new Ajv({ strict: true });
  for (const { name, inputSchema } of BOOK_MCP_TOOLS) {
    ajv.compile(inputSchema);
    // A tool without an entry among the labels would be shown by its English name, which holds no
    // Chinese character.
    expect(getToolDisplayMeta(name).label, name).toMatch(/[一-龥]/);
  }
});

// The odd rows matter most: an object that can't be turned into text gives an empty detail, and
// "toString" must not reach the inherited method.
test.each([
  ['book_write_file', { path: '正文\\第1章.md' }, '写入正文章节', '正文/第1章.md'],
  ['book_patch_file', { path: '人物/林海.md' }, '修补设定文件', '人物/林海.md'],
  ['skill_read', { skillId: 'a', filePath: ' ' }, '查阅技能手册：a', 'a/SKILL.md'],
  ['skill_read', {}, '查阅技能手册', undefined],
  ['log_append', { title: '一'.repeat(17).concat('𠮷') }, `追加创作日志：${'一'.repeat(17)}`, '创作日志.md'],
  ['reference_card', {}, '读取参考卡', undefined],
  ['web_search', { query: { toString: null } }, '联网搜索：', undefined],
  ['kb_explore_dir', { subPath: 'a\\b' }, '浏览外部知识库目录', 'a/b'],
  ['toString', {}, 'toString', undefined],
])('%s with %j is shown as %s', (name, args, label, targetPath) => {
  const shown = getToolDisplayMeta(name, args);
  expect([shown.label, shown.targetPath]).toEqual([label, targetPath]);
});
