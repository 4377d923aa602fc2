/*
 * Checks how a refused request is turned into one that the model may take, and that reading a
 * refusal stays quick. The first table gives a refusal and a chain of bodies: each body goes
 * through `withoutRefused` with the same refusal and has to become the next one, so a row is a
 * series of attempts after one message. A chain that ends with `undefined` shows where nothing is
 * left to try. The second table feeds very long refusals to the functions that read them and
 * measures the cost.
 */
import { expect, test } from 'vitest';
import { cpuTime } from '../../../tests/cpu-time';
import { reasonBesideKey } from './errors';
import { withoutRefused } from './refusals';

const strict = { additionalProperties: false };
/**
 * Without `parameters` the key is absent, which is the form that a tool with empty properties has
 * to take once `withPlainTools` has been at it.
 */
const tool = (name: string, parameters?: object) => ({
  type: 'function',
  function: { name, ...(parameters && { parameters }) },
});
/**
 * An answer that only calls tools and has no thoughts: `withThoughts` sees it as incomplete and
 * adds a blank.
 */
const call = { role: 'assistant', tool_calls: [] };

// The row about the effort parameter passes the most stages: `xhigh` becomes `high`, then the
// adaptive form becomes a budget of 16384 that is added to the limit (8192 + 16384 = 24576), and
// at last the budget is taken off again, which leaves 8192. Rows with `system` stand for
// Anthropic's protocol, where the limit must stay.
test.each([
  [
    'Function tools with reasoning_effort are not supported for gpt-5.6 in /v1/chat/completions.',
    [{ tools: [] }, { tools: [], reasoning_effort: 'none' }, { tools: [] }],
  ],
  [
    'Model grok-4 does not support parameter reasoningEffort.',
    [{ reasoning_effort: 'xhigh' }, { reasoning_effort: 'high' }, {}, undefined],
  ],
  [
    "This model does not support effort level 'xhigh'. Supported levels: high, low, max, medium.",
    [
      { thinking: {}, output_config: { effort: 'xhigh' } },
      { thinking: {}, output_config: { effort: 'high' } },
    ],
  ],
  ['"gemma3" does not support thinking', [{ reasoning_effort: 'low' }, {}, undefined]],
  [
    'system.0.cache_control: Extra inputs are not permitted',
    [{ system: [{ text: '甲', cache_control: {} }] }, { system: [{ text: '甲' }] }, undefined],
  ],
  [
    'tools.0.custom.eager_input_streaming: Extra inputs are not permitted',
    [{ tools: [{ name: 'a', eager_input_streaming: true }] }, { tools: [{ name: 'a' }] }, undefined],
  ],
  [
    'adaptive thinking is not supported on this model',
    [
      { max_tokens: 8192, thinking: { type: 'adaptive' }, output_config: { effort: 'low' } },
      { max_tokens: 8192 + 2048, thinking: { type: 'enabled', budget_tokens: 2048 } },
    ],
  ],
  [
    'This model does not support the effort parameter.',
    [
      { max_tokens: 8192, thinking: { type: 'adaptive' }, output_config: { effort: 'xhigh' } },
      { max_tokens: 8192, thinking: { type: 'adaptive' }, output_config: { effort: 'high' } },
      { max_tokens: 8192 + 16_384, thinking: { type: 'enabled', budget_tokens: 16_384 } },
      { max_tokens: 8192 },
    ],
  ],
  [
    'The `reasoning_content` in the thinking mode must be passed back to the API.',
    [
      { thinking: {}, messages: [{ role: 'user' }, call, { ...call, reasoning_content: '想' }] },
      {
        thinking: {},
        messages: [{ role: 'user' }, { ...call, reasoning_content: ' ' }, { ...call, reasoning_content: '想' }],
      },
      undefined,
    ],
  ],
  [
    "messages.1.assistant.reasoning_content: property 'messages.1.assistant.reasoning_content' is unsupported",
    [
      { messages: [{ role: 'user' }, { ...call, reasoning_content: '想' }] },
      { messages: [{ role: 'user' }, call] },
      undefined,
    ],
  ],
  [
    "Invalid 'content': 'content' field must be a string or an array of objects.",
    [
      { messages: [{ content: '问' }, { ...call, content: null }] },
      { messages: [{ content: '问' }, { ...call, content: '' }] },
      undefined,
    ],
  ],
  [
    'messages.1.content.0: Invalid `signature` in `thinking` block',
    [
      { system: [], thinking: {}, messages: [{ content: [{ type: 'thinking' }, { type: 'tool_use' }] }] },
      { system: [], thinking: {}, messages: [{ content: [{ type: 'tool_use' }] }] },
      { system: [], messages: [{ content: [{ type: 'tool_use' }] }] },
    ],
  ],
  [
    'The `content[].thinking` in the thinking mode must be passed back to the API.',
    [{ max_tokens: 8192, output_config: {} }, { max_tokens: 8192, thinking: { type: 'disabled' } }, undefined],
  ],
  [
    'The parameter max_tokens is not valid: expected a value <= 4096',
    [{ max_tokens: 8192 }, { max_tokens: 4096 }, {}, undefined],
  ],
  [
    'Unknown name "additionalProperties" at \'tools[0].function_declarations[0].parameters\': Cannot find field.',
    [
      { tools: [tool('a', { properties: {}, ...strict }), tool('b', { properties: { path: {} }, ...strict })] },
      { tools: [tool('a'), tool('b', { properties: { path: {} } })] },
      undefined,
    ],
  ],
  [
    'However, you requested 17500 tokens (9308 in the messages, 8192 in the completion).',
    [{ max_tokens: 8192 }, { max_tokens: 4096 }, {}, undefined],
  ],
  ['max_tokens: 8192 > 4096', [{ system: [], max_tokens: 8192 }, undefined]],
  ['Model Not Exist', [{ reasoning_effort: 'low', max_tokens: 8192 }, undefined]],
])('after “%s” less is asked for', (refusal, bodies) => {
  // `slice(1)` shifts the list by one, so `at` points to the body before `accepted`: at 0,
  // `bodies[0]` has to become `bodies[1]`.
  for (const [at, accepted] of bodies.slice(1).entries())
    expect(withoutRefused(bodies[at]!, refusal)).toEqual(accepted);
});

// The first text has 520000 characters, just under the 524288 bytes that `fetchStream` reads of an
// error. Both repeat the beginning of what a pattern looks for, so a pattern that searches on from
// each beginning would take far longer.
test.each([
  ['names of fields', () => withoutRefused({}, 'max_'.repeat(130_000))],
  ['braces and errors', () => reasonBesideKey('{'.repeat(4000) + '"error'.repeat(680))],
])('a refusal that is full of %s costs no more than another', (_, read) => {
  const started = cpuTime();
  read();
  expect(cpuTime() - started).toBeLessThan(1000);
});
