/*
 * Checks two functions without starting any tool: one derives the environment that a tool runs
 * with, the other joins instructions, history and the new message into one text. Both are compared
 * with literal values or patterns. A change to the fixed variables, to the wording of the prompt
 * or to the limits for old messages therefore has to be made here too.
 */
import { expect, test } from 'vitest';
import type { CliHistoryMessage } from './driver';
import { buildExternalCliEnv } from './environment';
import { formatExternalCliPrompt } from './prompt';

test('tools keep their own keys, lose all others, and reach this computer without a proxy', () => {
  const base = {
    deepseek_api_key: 'a',
    OPENAI_API_KEY: 'b',
    QUILVANE_MCP_TOKEN: 'c',
    OpenCode_Config: 'd',
    KEPT: 'e',
    GONE: 'f',
    NO_PROXY: 'corp.local',
    no_proxy: 'localhost, ',
  };
  // The entries of both spellings come first and a repeated one keeps its first place, so
  // "localhost" stands before 127.0.0.1. The blank after the last comma is dropped.
  const exempt = 'corp.local,localhost,127.0.0.1,::1';
  const always = { KEPT: 'e', NO_PROXY: exempt, no_proxy: exempt };
  const extra = { GONE: undefined, QUILVANE_MCP_TOKEN: 'given on purpose' };
  expect(buildExternalCliEnv(base, extra, ['OPENCODE_'])).toEqual({
    ...always,
    OPENAI_API_KEY: 'b',
    QUILVANE_MCP_TOKEN: 'given on purpose',
    CLAUDE_CODE_DISABLE_ATTACHMENTS: '1',
    GEMINI_CLI_TRUST_WORKSPACE: 'true',
    CODEBUDDY_DEFER_TOOL_LOADING: 'false',
  });
});

test('the prompt holds the instructions, what was said last, and the new message as it is', () => {
  const history = Array.from({ length: 13 }, (_, at): CliHistoryMessage => {
    return { role: at % 2 ? 'assistant' : 'user', content: ` ${at} ` };
  });
  expect(
    formatExternalCliPrompt({ systemPrompt: ' Be kind. ', historyMessages: history.slice(0, 2), userPrompt: ' 写 ' }),
  ).toBe(
    '<system_instructions>\nBe kind.\n</system_instructions>\n\n【最近对话历史】\n\n作者：0\n\n助手：1\n\n<user_turn>\n【作者本轮消息】\n 写 \n</user_turn>',
  );
  expect(formatExternalCliPrompt({ systemPrompt: ' ', userPrompt: '写' })).toMatch(/^<user_turn>/);
  const entries = (historyMessages: typeof history) =>
    formatExternalCliPrompt({ historyMessages, userPrompt: '写' }).split('\n\n').slice(1, -1);
  // The slice drops the heading of the history and the user turn, which leaves one entry for each
  // of the 13 messages.
  const long = entries(history.map((message) => ({ ...message, content: `开头${'长'.repeat(5000)}结尾` })));
  // “Go on” continues at the end.
  const whole = /^..：开头长{298}\n（中间部分没有附上）\n长{898}结尾$/;
  // Of 5,004 characters, such an entry keeps 35 at the start and 105 at the end, a "whole" one 300
  // and 900.
  const short = /^..：开头长{33}\n（中间部分没有附上）\n长{103}结尾$/;
  // The first one may be the summary of a long conversation.
  const expected = [whole, ...Array(5).fill(short), ...Array(5).fill(whole), /^助手：开头长{5000}结尾$/, whole];
  expect(long).toEqual(expected.map((pattern) => expect.stringMatching(pattern)));
});
