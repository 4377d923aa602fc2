import { expect, test } from 'vitest';
import { sortedFamilies } from './installed-fonts';

test('a Chinese typeface is offered before a hundred others, though the browser calls its family KaiTi', () => {
  const others = Array.from({ length: 100 }, (_, index) => `Arial ${index}`);
  const fonts = [...others, 'KaiTi'].map((family) => ({ family, fullName: family === 'KaiTi' ? '楷体' : family }));
  expect(sortedFamilies(fonts)[0]).toBe('KaiTi');
});
