import { expect, test } from 'vitest';
import { formatRelativeTime } from './relative-time';

const now = new Date(2024, 5, 1, 0, 30);

test.each([
  [new Date(2024, 5, 1, 0, 30, 5), '刚刚'],
  [new Date(2024, 4, 31, 23, 50), '40分钟前'],
  [new Date(2024, 4, 31, 23, 10), '昨天'],
  [new Date(2024, 4, 29, 23, 59), '3天前'],
  [new Date(2024, 3, 1), '2个月前'],
  [new Date(2021, 5, 1), '3年前'],
])('%s is %s', (time, label) => expect(formatRelativeTime(time.toISOString(), now.getTime())).toBe(label));
