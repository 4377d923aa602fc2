/*
 * Covers the path from a source's text to what the writer sees: ordering versions, reading
 * releases in three formats, choosing an installer for a machine, cleaning notes, listing sources
 * and wording failures. The readers and helpers are called directly with texts and objects built
 * here, so no test needs a network or a file. Most cases are tables whose rows each fix one rule.
 */
import { describe, expect, test } from 'vitest';
import { cpuTime } from '../../tests/cpu-time';
import { APP_RELEASES_URL, APP_REPO_URL } from './endpoints';
import { formatUpdaterError } from './failures';
import { normalizeReleaseNotes } from './release-notes';
import { installerFor, MAX_UPDATE_INSTALLER_BYTES, releaseReaders } from './releases';
import { downloadNodes, releaseSources, type SourcePreferences } from './sources';
import { compareVersions } from './versions';

/**
 * Any 64 bytes will do, because the readers check the form of a digest and not what it belongs to.
 */
const sha512 = Buffer.alloc(64, 7).toString('base64');

// The rows fix the order of prereleases: build data is ignored, numeric parts compare as numbers
// (2 before 11) and come before parts with letters, and a longer list of parts wins over its own
// beginning. In beta10 and beta2 the digits belong to a word, so they compare as text and "1"
// comes first.
test.each([
  ['1.2.3+build.5', '=', '1.2.3'],
  ['1.2.3-beta.2', '<', '1.2.3-beta.11'],
  ['1.2.3-alpha', '<', '1.2.3-alpha.1'],
  ['1.2.3-1', '<', '1.2.3-alpha'],
  ['1.2.3-2', '<', '1.2.3-1a'],
  ['1.2.3-beta10', '<', '1.2.3-beta2'],
  ['1.2.3-rc.1', '<', '1.2.3'],
  ['1.10.0', '>', '1.9.9'],
])('version %s %s %s', (a, sign, b) => {
  // Only the sign counts, so the comparison may return any negative or positive number.
  expect(Math.sign(compareVersions(a, b))).toBe({ '<': -1, '=': 0, '>': 1 }[sign]);
});

describe('what comes with a release', () => {
  test('keeps only installers that can be checked', () => {
    const asset = { file: 'a.exe', size: MAX_UPDATE_INSTALLER_BYTES, sha512 };
    // Each entry after the first breaks one rule: one byte over the limit, no bytes, a path in the
    // name, or a digest of four characters where at least 86 are needed.
    const assets = {
      'win32-x64-nsis': asset,
      large: { ...asset, size: asset.size + 1 },
      empty: { ...asset, size: 0 },
      elsewhere: { ...asset, file: '../a.exe' },
      unchecked: { ...asset, sha512: 'QUJD' },
    };
    const read = (meta: object) => releaseReaders['release-meta'](JSON.stringify(meta), '源');
    expect(read({ version: 'v2.0.0', releaseNotes: '好', assets })).toMatchObject({
      version: '2.0.0',
      releaseName: 'v2.0.0',
      releaseNotes: '好',
      releaseUrl: `${APP_RELEASES_URL}/tag/v2.0.0`,
      installers: { 'win32-x64-nsis': asset },
    });
    // toMatchObject above tolerates extra keys, so counting them is what proves that the bad
    // entries were dropped.
    expect(Object.keys(read({ version: '2.0.0', assets }).installers)).toHaveLength(1);
    expect(() => read({ version: '2.0.0', tag: 'v2.0.1' })).toThrow('源 release-meta.json 格式无效');
    expect(() => read({ version: '2.0' })).toThrow('格式无效');
    // "2.0.0-" and 59 letters make 65 characters, a length at which a version is refused although
    // its form is otherwise right.
    expect(() => read({ version: `2.0.0-${'a'.repeat(59)}` })).toThrow('格式无效');
  });

  test('is read from the packager’s manifest too', () => {
    const read = (text: string) => releaseReaders['latest-yml'](text, '源');
    // The text mixes CRLF line ends with bare, single-quoted and double-quoted values. Its third
    // file has a valid size and digest but an ending of no known kind, so it must be left out.
    const release = read(
      `version: 2.1.0\r\nfiles:\r\n  - url: Quilvane.AppImage\r\n    sha512: ${sha512}\r\n    size: 12\r\n  - url: 'x.deb'\r\n    sha512: "${sha512}"\r\n    size: 9\r\n  - url: notes.txt\r\n    sha512: ${sha512}\r\n    size: 9\r\npath: Quilvane.AppImage\r\nreleaseDate: '2026-12-31T00:00:00.000Z'\r\n`,
    );
    expect(release.releaseDate).toBe('2026-12-31T00:00:00.000Z');
    const { 'linux-x64-appimage': appImage, 'linux-x64-deb': deb, ...others } = release.installers;
    expect(others).toEqual({});
    const machine = { platform: 'linux', arch: 'x64', env: {} };
    // A Linux machine gets the deb unless APPIMAGE is set, which selects the AppImage. The
    // AppImage is also the fallback when the release has no deb.
    expect(installerFor(release, machine)).toBe(deb);
    expect(installerFor(release, { ...machine, env: { APPIMAGE: '/a' } })).toBe(appImage);
    expect(installerFor({ ...release, installers: { 'linux-x64-appimage': appImage! } }, machine)).toBe(appImage);
    expect(() => read('files:\n  - url: a.exe')).toThrow('源 YAML 清单格式无效');
  });

  test('leads to no page of anybody else', () => {
    const read = (html_url: string) =>
      releaseReaders['github-api'](JSON.stringify({ tag_name: 'v2.0.0', html_url }), '源')?.releaseUrl;
    expect(read(`${APP_RELEASES_URL}/tag/2.0.0`)).toBe(`${APP_RELEASES_URL}/tag/2.0.0`);
    // The first address shares the beginning of ours but lacks the slash after it. The second has
    // that slash, but leaves the repository once URL parsing resolves the dots.
    for (const other of [`${APP_REPO_URL}-evil/releases`, `${APP_REPO_URL}/../x`, 'https://github.com/other/program']) {
      expect(read(other)).toBe(APP_RELEASES_URL);
    }
    expect(read('')).toBe(`${APP_RELEASES_URL}/tag/v2.0.0`);
  });

  // Text counts as HTML only when it has a known tag, so the "<" in "a < b" stays. In a list,
  // blank notes vanish without leaving a gap, and nothing but blank notes gives undefined.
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
    const start = cpuTime();
    // The leading paragraph tag makes the text count as HTML; a row of bare "<" would otherwise
    // skip the tag patterns that this test is about.
    normalizeReleaseNotes(`<p>${tag.repeat(80_000)}`);
    expect(cpuTime() - start).toBeLessThan(1000);
  });
});

// Each row holds the preferences, the labels of the mirrors asked for releases, and the labels of
// the nodes to download from, in order. In the first row a custom address is set but has no
// effect, because the mode is github-direct.
test.each<[SourcePreferences, string[], string[]]>([
  [{ updateChannelMode: 'github-direct', customUpdateBaseUrl: 'https://own.example/u' }, [], ['GitHub 官方源']],
  [
    { updateChannelMode: 'auto', customMirrorPrefix: 'https://mirror-1.invalid/' },
    ['自定义加速镜像 (mirror-1.invalid)', '国内加速镜像 (mirror-2.invalid)'],
    ['自定义加速镜像 (mirror-1.invalid)', '国内加速镜像 (mirror-2.invalid)', 'GitHub 官方源'],
  ],
  [
    { updateChannelMode: 'official-custom', customUpdateBaseUrl: 'https://own.example/u' },
    ['自定义官网源（未核验）'],
    ['官网主源'],
  ],
])('with %j the sources follow the writer’s choice', (prefs, mirrors, nodes) => {
  const sources = releaseSources(prefs, 'win32');
  // The authoritative formats and their order are the same for each of these modes; only the
  // platform changes them, as freebsd shows below.
  expect(sources.authoritative.map(({ format }) => format)).toEqual(['release-meta', 'latest-yml', 'github-api']);
  expect(sources.mirrors.map(({ label }) => label)).toEqual(mirrors);
  expect(releaseSources(prefs, 'freebsd').authoritative.map(({ format }) => format)).not.toContain('latest-yml');
  const installer = { version: '2.0.0', file: 'a.exe', size: 1, sha512 };
  expect(downloadNodes(prefs, installer).map(({ label }) => label)).toEqual(nodes);
});

// The last row also sets code and syscall on the error, as Node does for a failed file operation.
// In the other rows fields is undefined, which Object.assign ignores.
test.each([
  ['x HTTP 404', '暂未找到对应的自动更新清单'],
  ['getaddrinfo ENOTFOUND github.com', '无法连接 GitHub'],
  ['The operation was aborted due to timeout', '无法连接 GitHub'],
  [' 坏\n了 ', '坏 了'],
  ['', '检查更新失败，请稍后重试。'],
  ['ENOENT: no such file or directory, lstat', '文件或文件夹已不在原处', { code: 'ENOENT', syscall: 'lstat' }],
])('%j is told in words for the writer', (message, shown, fields?: object) => {
  expect(formatUpdaterError(Object.assign(new Error(message), fields))).toContain(shown);
});
