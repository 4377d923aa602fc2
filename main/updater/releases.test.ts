import { describe, expect, test } from 'vitest';
import { APP_RELEASES_URL, APP_REPO_URL } from './endpoints';
import { MAX_UPDATE_INSTALLER_BYTES, parseLatestYamlToManifest, parseReleaseMetaJson } from './release-metadata';
import { normalizeReleaseNotes } from './release-notes';
import {
  buildAssetDownloadCandidates,
  buildMetadataCheckPlan,
  isAllowedExternalDownloadUrl,
  resolveBestDownloadUrl,
  resolveManifestAsset,
  type SourcePreferences,
} from './sources';
import { buildVersionReleaseUrl, compareSemver, formatUpdaterError, sanitizeReleaseUrl } from './versions';

const sha512 = Buffer.alloc(64, 7).toString('base64');

test.each([
  ['1.2.3', '=', 'v1.2.3'],
  ['1.2.3+build.5', '=', '1.2.3'],
  ['1.2.3-beta.2', '<', '1.2.3-beta.11'],
  ['1.2.3-alpha', '<', '1.2.3-alpha.1'],
  ['1.2.3-1', '<', '1.2.3-alpha'],
  ['1.2.3-rc.1', '<', '1.2.3'],
  ['1.10.0', '>', '1.9.9'],
])('version %s %s %s', (a, sign, b) => {
  expect(Math.sign(compareSemver(a, b))).toBe({ '<': -1, '=': 0, '>': 1 }[sign]);
});

describe('what comes with a release', () => {
  test('keeps only installers that can be checked', () => {
    const asset = { file: 'a.exe', size: MAX_UPDATE_INSTALLER_BYTES, sha512 };
    const assets = {
      'win32-x64-nsis': asset,
      large: { ...asset, size: asset.size + 1 },
      empty: { ...asset, size: 0 },
      elsewhere: { ...asset, file: '../a.exe' },
      unchecked: { ...asset, sha512: 'QUJD' },
    };
    const read = parseReleaseMetaJson({ version: 'v2.0.0', releaseNotes: '好', assets });
    expect(read).toMatchObject({
      version: '2.0.0',
      tag: 'v2.0.0',
      releaseNotes: '好',
      assets: { 'win32-x64-nsis': asset },
    });
    expect(Object.keys(read!.assets)).toHaveLength(1);
    expect(parseReleaseMetaJson({ version: '2.0.0', tag: 'v2.0.1' })).toBeUndefined();
    expect(parseReleaseMetaJson({ version: '2.0' })).toBeUndefined();
    expect(parseReleaseMetaJson({ version: `2.0.0-${'a'.repeat(59)}` })).toBeUndefined();
  });

  test('is read from the packager’s manifest too', () => {
    const manifest = parseLatestYamlToManifest(
      `version: 2.1.0\r\nfiles:\r\n  - url: Quilvane.AppImage\r\n    sha512: ${sha512}\r\n    size: 12\r\n  - url: 'x.deb'\r\n    sha512: "${sha512}"\r\n    size: 9\r\n  - url: notes.txt\r\npath: Quilvane.AppImage\r\nreleaseDate: '2026-12-31T00:00:00.000Z'\r\n`,
    )!;
    expect(manifest.publishedAt).toBe('2026-12-31T00:00:00.000Z');
    expect(Object.keys(manifest.assets)).toEqual(['linux-x64-appimage', 'linux-x64-deb']);
    const { 'linux-x64-appimage': appImage } = manifest.assets;
    const machine = { platform: 'linux', arch: 'x64', env: {} };
    expect(resolveManifestAsset({ ...manifest, assets: { 'linux-x64-appimage': appImage! } }, machine)).toEqual(
      appImage,
    );
    expect(parseLatestYamlToManifest('files:\n  - url: a.exe')).toBeUndefined();
  });

  test.each<[unknown, string | undefined]>([
    ['<h2>更新</h2><ul><li>快了</li><li class="x">稳了 &amp; 好了</li></ul>', '更新\n\n- 快了\n- 稳了 & 好了'],
    ['a < b\r\n\r\n\r\nc', 'a < b\n\nc'],
    [
      [{ version: 'v2.0.0', note: '甲' }, { note: ' ' }, { version: '1.9.0', note: '乙' }],
      '### v2.0.0\n甲\n\n### v1.9.0\n乙',
    ],
    [[{ version: '1.0.0', note: '' }], undefined],
    [null, undefined],
  ])('notes %j', (raw, notes) => expect(normalizeReleaseNotes(raw)).toBe(notes));

  test.each(['<li ', '<'])('thousands of "%s" that never end are read at once', (tag) => {
    const start = performance.now();
    normalizeReleaseNotes(`<p>${tag.repeat(80_000)}`);
    expect(performance.now() - start).toBeLessThan(1000);
  });
});

test.each<[SourcePreferences, string[], string[]]>([
  [{ updateChannelMode: 'github-direct', customUpdateBaseUrl: 'https://own.example/u' }, [], ['GitHub 官方源']],
  [
    { customMirrorPrefix: 'https://mirror-1.invalid' },
    ['自定义加速镜像 (mirror-1.invalid)', '国内加速镜像 (mirror-2.invalid)'],
    ['自定义加速镜像 (mirror-1.invalid)', '国内加速镜像 (mirror-2.invalid)', 'GitHub 官方源'],
  ],
  [
    { updateChannelMode: 'official-custom', customUpdateBaseUrl: 'https://own.example/u/' },
    ['自定义官网源（未核验）'],
    ['官网主源'],
  ],
])('with %j the sources follow the writer’s choice', (prefs, mirrors, nodes) => {
  const plan = buildMetadataCheckPlan(prefs, 'win32');
  expect(plan.authoritative.map(({ format }) => format)).toEqual(['release-meta', 'latest-yml', 'github-api']);
  expect(plan.mirrors.map(({ label }) => label)).toEqual(mirrors);
  expect(buildAssetDownloadCandidates({ prefs, fileName: 'a.exe' }).map(({ label }) => label)).toEqual(nodes);
});

test('only pages of this program’s releases are opened', () => {
  const allowed = (url: string, prefs = {}) => isAllowedExternalDownloadUrl(url, prefs);
  expect(allowed(`${APP_RELEASES_URL}/tag/v2.0.0`)).toBe(true);
  expect(allowed(`${APP_RELEASES_URL}?a=1`)).toBe(false);
  expect(allowed(`${APP_REPO_URL}-evil/releases`)).toBe(false);
  expect(allowed(`https://mirror-1.invalid/${APP_RELEASES_URL}/download/a.exe`)).toBe(true);
  expect(allowed(`https://mirror-1.invalid/${APP_RELEASES_URL}/a`, { updateChannelMode: 'github-direct' })).toBe(false);
  expect(allowed('https://own.example/u/a.exe', { customUpdateBaseUrl: 'https://own.example/u' })).toBe(true);
  expect(sanitizeReleaseUrl('https://github.com/other/program/releases')).toBe(APP_RELEASES_URL);
  expect(buildVersionReleaseUrl('2.0.0')).toBe(`${APP_RELEASES_URL}/tag/v2.0.0`);
  expect(resolveBestDownloadUrl({ prefs: {}, trustLevel: 'mirror-unverified', fileName: 'a.exe' })).toBe(
    APP_RELEASES_URL,
  );
});

test.each([
  ['x HTTP 404', '暂未找到对应的自动更新清单'],
  ['getaddrinfo ENOTFOUND github.com', '无法连接 GitHub'],
  ['The operation was aborted due to timeout', '无法连接 GitHub'],
  [' 坏\n了 ', '坏 了'],
  ['', '检查更新失败，请稍后重试。'],
])('%j is told in words for the writer', (message, shown) => {
  expect(formatUpdaterError(new Error(message))).toContain(shown);
});
