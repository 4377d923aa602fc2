/*
 * Checks which permission requests count as calls of a given tool, with `book_read` as the only
 * one given. The first table has the name in a title told earlier, the second in the request
 * itself.
 */
import { expect, test } from 'vitest';
import { isCallOfGivenTool } from './given-tools';

test.each([
  [true, 'acp_tool', 'Tool: quilvane/book_read'],
  [false, 'acp_tool', 'Tool: mail/book_read'],
  [false, 'acp_tool', 'Tool: quilvane/book_read; rm -r 正文'],
  [false, 'execute', 'Tool: quilvane/book_read'],
])('a tool of which the title tells before the question: %s for %s, %s', (isGiven, kind, told) => {
  expect(isCallOfGivenTool({ toolCall: { kind, title: 'Approve MCP tool call' } }, ['book_read'], told)).toBe(isGiven);
});

// A name field decides before kind, title and options, so the last row is refused although title
// and option both say `book_read`.
test.each<[isGiven: boolean, kind: string, title: string, option?: string, toolName?: string]>([
  [true, 'other', 'book_read(path: 正文/第一章.md)'],
  [true, 'other', 'mcp__quilvane__book_read'],
  [true, 'other', '{"path":"正文/第一章.md"}', 'Always Allow in project: book_read'],
  [false, 'other', 'write_file(path: 正文/book_read.md)', 'Allow tool "write_file" for this session'],
  [false, 'other', 'library_book_read(id: 7)'],
  [false, 'execute', 'book_read; rm -r 正文'],
  [true, 'read', '{"path":"正文/第一章.md"}', 'Always Allow in project: book_read', 'mcp__quilvane__book_read'],
  [false, 'other', 'book_read', 'Always Allow book_read', 'write_file'],
])('a tool that the agent was given: %s for %s, %s, %s, %s', (isGiven, kind, title, name = 'Allow', toolName) => {
  const options = [{ optionId: 'once', name, kind: 'allow_once' }];
  // Without a `toolName`, both rounds fall back to title and options.
  for (const told of [{ name: toolName }, { _meta: { toolName } }]) {
    expect(isCallOfGivenTool({ toolCall: { kind, title, ...told }, options }, ['book_read'])).toBe(isGiven);
  }
});
