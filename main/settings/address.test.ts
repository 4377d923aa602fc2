import { describe, expect, test } from 'vitest';
import { isDisallowedUpdateHostname, sanitizeCustomUpdateUrl, validateHttpsUpdateUrl } from './address';

test.each([
  ['', ''],
  ['  https://Updates.Example.com:443/app//  ', 'https://updates.example.com/app'],
  ['https://example.com', 'https://example.com'],
  ['https://example.com:8443/书库/', 'https://example.com:8443/%E4%B9%A6%E5%BA%93'],
])('takes %s as %s', (raw, normalized) => {
  expect(validateHttpsUpdateUrl(raw)).toEqual({ ok: true, normalized });
  const prefix = normalized && `${normalized}/`;
  expect(validateHttpsUpdateUrl(raw, { trailingSlash: true })).toEqual({ ok: true, normalized: prefix });
  expect(sanitizeCustomUpdateUrl(raw)).toBe(normalized || undefined);
});

test.each([
  ['https://example.com\\app', '包含非法字符或反斜杠'],
  ['https://example.com/a\tb', '包含非法字符或反斜杠'],
  ['https://example.com/a/%2e%2e/b', '路径不允许包含相对跳转段或非法编码'],
  ['https://example.com/a/../b', '路径不允许包含相对跳转段或非法编码'],
  ['https://example.com/%ff', '路径不允许包含相对跳转段或非法编码'],
  ['example.com/app', '不是合法的 URL 格式'],
  ['http://example.com/app', '必须使用安全的 https:// 协议'],
  ['https://me:secret@example.com/app', '不允许包含用户名或密码'],
  ['https://example.com/app?channel=beta', '不允许包含查询参数或锚点'],
  ['https://example.com/app#top', '不允许包含查询参数或锚点'],
  ['https://127.1/app', '禁止指向本地回环或内网地址'],
  ['https://example.com/a%5Cb', '路径包含非法编码或字符'],
])('refuses %s', (raw, reason) => {
  expect(validateHttpsUpdateUrl(raw, { fieldLabel: '自有官网更新源' })).toEqual({
    ok: false,
    error: `自有官网更新源${reason}`,
  });
  expect(sanitizeCustomUpdateUrl(raw)).toBeUndefined();
});

describe('hosts', () => {
  test.each([
    '',
    'LocalHost',
    'localhost.',
    'nas',
    'printer.local',
    'db.internal',
    'router.home.arpa',
    '10.0.0.1',
    '100.64.0.1',
    '169.254.1.1',
    '172.31.0.1',
    '192.0.2.1',
    '192.168.1.1',
    '198.19.0.1',
    '198.51.100.1',
    '203.0.113.9',
    '224.0.0.1',
    '::1',
    '::ffff:10.0.0.1',
    '::ffff:a00:1',
    '0:0:0:0:0:ffff:a00:1',
    '[fe80::1]',
    'fd00::1',
    'ff02::1',
    '100::1',
    '2001:db8::1',
  ])('%s is refused', (host) => expect(isDisallowedUpdateHostname(host)).toBe(true));

  test.each([
    'example.com',
    'local.example.com',
    '8.8.8.8',
    '100.128.0.1',
    '172.32.0.1',
    '[2606:4700::1111]',
    '::ffff:8.8.8.8',
  ])('%s is allowed', (host) => expect(isDisallowedUpdateHostname(host)).toBe(false));
});
