import { expect, test } from 'vitest';
import { formatArgTokens, parseEnvLines, splitArgTokens, splitCommandArgs } from './arg-tokens';

test.each([
  ['-p {{prompt}} --model {{model}}', ['-p', '{{prompt}}', '--model', '{{model}}']],
  [`--name="a b" 'c\\d'"e"`, ['--name=a b', 'c\\de']],
  ['"\\"\\\\" "" \'x y', ['"\\', 'x y']],
  ['"a\\', ['a\\']],
  ['--config="D:\\旧 稿\\a.json"', ['--config=D:\\旧 稿\\a.json']],
])('the arguments %j', (text, tokens) => {
  expect(splitArgTokens(text)).toEqual(tokens);
  expect(splitArgTokens(formatArgTokens(tokens))).toEqual(tokens);
});

test.each([
  [`search '雪 夜' "it's"`, ['search', '雪 夜', "it's"]],
  [`--root='D:\\旧 稿'\u3000"" C:\\notes\\server.js`, ['--root=D:\\旧 稿', 'C:\\notes\\server.js']],
  ['  \t ', []],
])('the command line %j', (line, args) => expect(splitCommandArgs(line)).toEqual(args));

test('environment variables come one a line, and the last one counts', () => {
  expect(parseEnvLines('A=1\r\n =x\n=y\nkey\n B = 2 = 3 \nA=4')).toEqual({ A: '4', B: ' 2 = 3' });
  expect(parseEnvLines(' \nkey')).toBeUndefined();
});
