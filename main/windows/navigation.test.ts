import { expect, test } from 'vitest';
import { ScriptedHost } from '../../host/scripted';
import { attachExternalLinkHandler } from './navigation';

function openWindow(pageAddress?: string) {
  const host = new ScriptedHost();
  if (pageAddress) host.pageAddress = pageAddress;
  const window = host.openWindow();
  attachExternalLinkHandler(window, host);
  return { host, window };
}

test.each([
  ['https://app.invalid/index.html', true],
  ['https://app.invalid/index.html?a=1#popout?file=x', true],
  ['https://app.invalid/other.html', false],
  ['https://app.invalid.example.com/index.html', false],
  ['http://app.invalid/index.html', false],
  ['blob:https://app.invalid/index.html', false],
  ['file:///index.html', false],
  ['index.html', false],
])('a page may go to %s: %s', (address, allowed) => {
  expect(openWindow().window.navigate(address)).toBe(allowed);
});

test('a development page may reload, its own fragment aside', () => {
  const { window } = openWindow('http://localhost:5199/#start');
  expect(window.navigate('http://localhost:5199/?t=2#popout')).toBe(true);
  expect(window.navigate('http://localhost:5200/')).toBe(false);
});

test('only web links that ask for a new window reach the system, in their normal form', () => {
  const { host, window } = openWindow();
  const refused = ['mailto:a@b.c', 'file:///etc/passwd', 'javascript:1', '书', 'https://app.invalid/index.html#note'];
  for (const address of ['HTTPS://Example.com/书?a b', ...refused]) window.openNewWindow(address);
  expect(host.done).toEqual([['openExternal', 'https://example.com/%E4%B9%A6?a%20b']]);
  expect(host.windows).toHaveLength(1);
});
