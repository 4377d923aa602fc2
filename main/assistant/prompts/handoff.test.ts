/*
 * Checks what a model is told when it takes over or continues a conversation. The helpers build
 * threads whose texts carry their own index, so the expectations can read from the output which
 * messages were kept, shortened or left out. The cases go from the conditions for a handover,
 * through the split between full messages and digest, to files, sources and the size limits.
 */
import { expect, test } from 'vitest';
import type { AssistantMessage, FileChange, KbCitation, ToolStep } from '#shared/records/assistant';
import { buildHandoffContext, earlierTurns } from './handoff';
import { formatHistoryMessages } from './history';

/**
 * Even indexes are the writer's and odd ones the assistant's, so each pair makes one round.
 */
const chat = (index: number, over: Partial<AssistantMessage> = {}): AssistantMessage => ({
  id: `${index}`,
  kind: 'chat',
  role: index % 2 ? 'assistant' : 'user',
  text: `第${index}句`,
  createdAt: '',
  ...over,
});
const talk = (count: number) => Array.from({ length: count }, (_, index) => chat(index));
/**
 * Hands over from target a to b unless a test overrides it. The old label contains characters that
 * must be escaped in an attribute.
 */
const handOff = (messages: AssistantMessage[], over = {}) =>
  buildHandoffContext({
    previousTargetSignature: 'a',
    previousTargetLabel: '旧 <模型>"',
    nextTargetSignature: 'b',
    nextTargetLabel: '新模型',
    compactedSummary: '',
    messages,
    ...over,
  });

test('only a change of target within a conversation hands over', () => {
  // A system message does not count as said, so a thread with nothing else has nothing to hand
  // over.
  const system = chat(0, { kind: 'system', role: 'system' });
  expect(handOff(talk(4), { previousTargetSignature: undefined })).toBeNull();
  expect(handOff(talk(4), { nextTargetSignature: 'a' })).toBeNull();
  expect(handOff([system])).toBeNull();
  expect(handOff(talk(1))).not.toBeNull();
});

test('the new model gets the last six messages, and the rest in short', () => {
  const short = handOff(talk(4))!;
  // Four messages are fewer than the six that are kept, so none is omitted and the digest covers
  // the same four.
  expect([short.retainedMessages.length, short.omittedCount]).toEqual([4, 0]);
  expect(short.summaryText).toContain('共 4 条对话（已完整衔接）');
  expect(short.handoffXml).toContain('from="旧 &lt;模型&gt;&quot;" to="新模型"');
  // Rounds are counted by the writer's messages: index 0 opens round 1 and index 2 opens round 2.
  expect(short.handoffXml).toContain('- 第1轮·作者：第0句\n- 助手：第1句\n- 第2轮·作者：第2句');

  const long = handOff(talk(20))!;
  // Of 20 messages, 14 to 19 are kept whole and 0 to 13 go into the digest, which must therefore
  // not mention number 14.
  expect(long.retainedMessages.map(({ id }) => id)).toEqual(['14', '15', '16', '17', '18', '19']);
  expect(long.omittedCount).toBe(14);
  expect(long.summaryText).toContain('共 20 条对话（保留近期 6 条，归档摘要 14 条））：作者：第18句 / 助手：第19句');
  expect(long.handoffXml).not.toContain('第14句');
  // With 1994 messages to digest, the middle is dropped and the last line, number 1993, still
  // stands at the end.
  expect(handOff(talk(2000))!.handoffXml).toContain('第1993句\n  </prior_turns_digest>');
});

test('a model that goes on with a long conversation gets each message, the earlier ones in short', () => {
  // Fourteen messages all fit into the history, which leaves nothing to digest.
  expect(earlierTurns(talk(14))).toBe('');
  const long = talk(20);
  const told = [earlierTurns(long), ...formatHistoryMessages(long, '').map(({ content }) => content)].join('\n');
  // The digest tells 0 to 5 and the history 6 to 19, so each message appears once and in order. A
  // gap or an overlap between the two would fail here.
  expect(told.match(/第\d+句/g)).toEqual(long.map(({ text }) => text));
  // The first question stays, a note replaces the middle, and the digest ends at 1985, just before
  // the last fourteen.
  expect(earlierTurns(talk(2000))).toMatch(/第0句\n- （中间 \d+ 条消息已省略）\n.*第1985句\n<\/earlier_turns>$/s);
});

test('files and sources are named once each', () => {
  const step = (tool: string, targetPath: string) => ({ tool, targetPath }) as ToolStep;
  const change = (relPath: string, undone: boolean) =>
    ({ relPath, addedLines: 2, removedLines: 1, undone }) as FileChange;
  const cited = (docId: string, source: KbCitation['source'], title: string) =>
    ({ docId, source, title, mountName: '库', relPath: `${docId}.md` }) as KbCitation;
  const messages = [
    chat(0),
    chat(1, {
      toolSteps: [step('book_read_file', 'a&b.md'), step('book_write_file', 'c.md'), step('book_read_file', 'a&b.md')],
      fileChanges: [change('c.md', true), change('d.md', true), change('c.md', false)],
      kbCitations: [cited('x', 'auto_retrieved', '自动'), cited('y', 'tool_read', ''), cited('x', 'tool_read', '读过')],
    }),
  ];
  const { handoffXml, summaryText } = handOff(messages)!;
  // The two changes to c.md add up to +4/-2, and it is not marked as undone because one of them
  // still stands. The only change to d.md was undone.
  expect(handoffXml).toContain('- 已读：a&amp;b.md\n- 已改：c.md (+4/-2)、d.md (+2/-1, 已撤回)');
  // Document x was cited twice and appears under the title of the passage that the model read
  // itself. Without a title, y goes by its file name.
  expect(handoffXml).toContain('<kb_references>库/读过 (x.md)；库/y.md (y.md)</kb_references>');
  // The writer's summary is plain text, so the ampersand stays as it is.
  expect(summaryText).toContain('• 涉及文件：已读：a&b.md；已改：c.md (+4/-2)');
});

// Each "&" becomes five characters, so a snippet cut to 140 can grow to 700. A limit applied only
// before escaping would be exceeded.
test.each([
  ['a long conversation', Array.from({ length: 60 }, (_, index) => chat(index, { text: '长'.repeat(900) }))],
  [
    'text that grows when it is escaped',
    Array.from({ length: 60 }, (_, index) => chat(index, { text: '&'.repeat(900) })),
  ],
])('the envelope stays small: %s', (_, messages) => {
  const { handoffXml, summaryText } = handOff(messages, { compactedSummary: '<'.repeat(900) })!;
  expect(handoffXml.length).toBeLessThanOrEqual(3200);
  // The closing tag must survive, so the finished envelope cannot simply be cut at the limit.
  expect(handoffXml).toMatch(/<\/handoff_context>$/);
  expect(summaryText.length).toBeLessThanOrEqual(800);
});
