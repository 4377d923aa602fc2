import { expect, test } from 'vitest';
import { createLogEntry, formatLocalTimestamp, parseLogEntries } from './creation-log';

test('a log gives its entries without its own title and note', () => {
  const log =
    '# 创作日志\r\n\r\n> 说明\r\n\r\n### 2025-03-07 09:05 · 第一卷 · 完成\r\n写完了。\r\n#### 细节\r\n ### 缩进\r\n\r\n### 随记\r\n';
  expect(parseLogEntries(log)).toEqual([
    {
      header: '2025-03-07 09:05 · 第一卷 · 完成',
      title: '第一卷 · 完成',
      body: '写完了。\n#### 细节\n ### 缩进',
      raw: '### 2025-03-07 09:05 · 第一卷 · 完成\n写完了。\n#### 细节\n ### 缩进',
    },
    { header: '随记', title: '随记', body: '', raw: '### 随记' },
  ]);
});

test('a new entry stays one entry, whatever its text holds', () => {
  const entry = createLogEntry('2025-03-07 09:05', ' 设定\n### 变更 ', '人物\r\n### 林海\r\n- 改名\n');
  expect(entry.title).toBe('设定 ### 变更');
  expect(parseLogEntries(`${entry.raw}\n`)).toEqual([
    { ...entry, body: '人物\n#### 林海\n- 改名', raw: expect.any(String) },
  ]);
});

test('times are local and to the minute', () => {
  expect(formatLocalTimestamp(new Date(2025, 2, 7, 9, 5, 59))).toBe('2025-03-07 09:05');
});
