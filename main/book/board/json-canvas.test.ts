import { expect, test } from 'vitest';
import { parseJsonCanvas } from './json-canvas';

const node = { id: 'n', type: 'text', text: '', x: 0.5, y: 0, width: 10, height: 10 };
const edge = { id: 'e', fromNode: 'a', toNode: 'b' };

test('a canvas is read with what is known of it', () => {
  const group = { ...node, type: 'group', background: 'a.png', color: ' 1 ' };
  const edges = [{ ...edge, fromEnd: 'none', toEnd: 'none', label: '' }, edge];
  expect(parseJsonCanvas(`\uFEFF${JSON.stringify({ nodes: [node, group], edges, stray: 1 })}`)).toEqual({
    nodes: [
      { ...node, width: 40, height: 32 },
      { id: 'n', type: 'group', x: 0.5, y: 0, width: 40, height: 32, color: '1' },
    ],
    edges: [
      { ...edge, isPlain: true },
      { ...edge, isPlain: false },
    ],
  });
  expect(parseJsonCanvas(' \n')).toEqual({ nodes: [], edges: [] });
});

test.each([
  ['{', 'JSON Canvas 语法解析失败: '],
  ['[]', 'JSON Canvas 根节点必须为 JSON 对象'],
  ['{"nodes":{}}', 'JSON Canvas nodes 必须为数组'],
  [JSON.stringify({ nodes: [node, { ...node, type: 'x' }] }), 'nodes[1].type 不受支持: x'],
  [JSON.stringify({ nodes: [{ ...node, x: '1' }] }), 'nodes[0] 坐标与宽高 (x, y, width, height) 必须为有效数字'],
  [JSON.stringify({ nodes: [{ ...node, type: 'file', file: ' ' }] }), 'nodes[0].file 必须为非空路径字符串'],
  [JSON.stringify({ edges: [{ ...edge, toNode: ' ' }] }), 'edges[0].toNode 必须为非空字符串'],
])('%s fails: %s', (text, error) => expect(() => parseJsonCanvas(text)).toThrow(error));
