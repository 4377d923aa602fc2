import ranges from '@fontsource/noto-sans-sc/unicode.json';

/**
 * The typeface in one file lacks a thousand characters that novels use, such as 焐 or 赜. These files have them; the
 * page loads one when a text first needs it. The family is named last in the lists, so nothing else is taken from it.
 */
const files = import.meta.glob<string>(
  '../../node_modules/@fontsource/noto-sans-sc/files/noto-sans-sc-[0-9]*-400-normal.woff2',
  // The smallest would become part of this script, but the page may take typefaces only from files.
  { eager: true, import: 'default', query: '?url&no-inline' },
);

const faces = Object.entries(files).map(([path, url]) => {
  const [, part] = /-(\d+)-400/.exec(path)!;
  const range = ranges[`[${part}]` as keyof typeof ranges];
  return `@font-face { font-family: "Noto Sans SC Rare"; src: url("${url}"); unicode-range: ${range}; }`;
});
const style = document.createElement('style');
style.textContent = faces.join('\n');
document.head.append(style);
