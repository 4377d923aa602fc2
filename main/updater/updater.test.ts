/*
 * Runs the updater against recorded answers while files are really written to a temporary folder.
 * The tests climb from a single request, through a download over several nodes, to the whole
 * service. For the service, `start` builds an updater whose handover only notes in `opened` what
 * it was asked to do. The choice of sources and the windows' answer are shared variables that are
 * read when they are needed, so a test can change them midway, and they are set back before the
 * next test.
 */
import { createHash } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { UpdaterState } from '#shared/records/updater';
import { temporaryFolder } from '../../tests/temporary-folder';
import { downloadInstaller } from './download';
import { APP_LATEST_RELEASE_DOWNLOAD_BASE_URL, APP_RELEASES_URL } from './endpoints';
import { NativeSteps, type NativeUpdater } from './native';
import { AppUpdaterService, type UpdaterOptions } from './service';
import type { SourcePreferences } from './sources';
import { fetchWithSafeRedirects, type HttpAnswer, type Network } from './transfer';

/**
 * Three characters of three bytes each, 9000 times: 81,000 bytes, which `network` delivers in nine
 * pieces, the last one of 1,000.
 */
const installer = Buffer.from('新版本'.repeat(9000));
const sha512 = createHash('sha512').update(installer).digest('base64');
const FILE = 'Quilvane-2.0.0.AppImage';

/**
 * Without `length` the header gives the true size of the body, a number replaces it, and false
 * leaves the header out. `never` keeps the transfer open after the body until the signal aborts.
 */
type Reply = {
  status?: number;
  location?: string;
  body?: string | Buffer | object;
  length?: number | false;
  never?: true;
};

/** Answers by the start of the address; without an answer there is no connection. */
function network(replies: Record<string, Reply | (() => Reply)>, addresses: Record<string, string> = {}) {
  // Holds the addresses in the order of the requests, refused connections included, because an
  // address is noted before its reply is looked for.
  const asked: string[] = [];
  const net: Network = {
    // An empty list means that the name does not resolve. Names that a test does not mention get a
    // public address, so they pass the check in `fetchWithSafeRedirects`.
    resolve: async (host) =>
      host === 'nowhere.example' ? [] : [{ address: addresses[host] ?? '93.184.216.34', family: 4 }],
    async get(url, { signal }): Promise<HttpAnswer> {
      asked.push(url);
      // The first key that the address starts with wins, so a longer key has to stand before a
      // shorter one that it begins with.
      const [, found] = Object.entries(replies).find(([start]) => url.startsWith(start)) ?? [];
      const reply = typeof found === 'function' ? found() : found;
      if (!reply) throw new Error(`connect ECONNREFUSED ${url}`);
      const { status = 200, location, body = '', never } = reply;
      const bytes = Buffer.isBuffer(body) ? body : Buffer.from(typeof body === 'string' ? body : JSON.stringify(body));
      async function* stream() {
        for (let at = 0; at < bytes.length; at += 10_000) yield bytes.subarray(at, at + 10_000);
        // The event of an earlier abort is already over, and the listener below would wait for it
        // without end.
        signal.throwIfAborted();
        if (never)
          await new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('aborted'))));
      }
      const length = reply.length === false ? undefined : String(reply.length ?? bytes.length);
      return { status, headers: { location, 'content-length': length }, body: stream(), discard() {} };
    },
  };
  // Hands out the very array that `get` fills, so a test sees later requests in it too. To start
  // counting afresh it has to be emptied in place, not replaced.
  return Object.assign(net, { asked });
}

describe('a request', () => {
  const fetch = (net: Network, url: string, options = {}) =>
    fetchWithSafeRedirects(net, url, { label: '源', signal: new AbortController().signal, ...options });

  test('follows redirects, but neither into this network nor without end', async () => {
    // Called without an argument it gives a redirect that has no Location.
    const to = (location?: string): Reply => ({ status: 302, location });
    const net = network(
      {
        'https://a.example/ok': to('/x?signed=1'),
        'https://a.example/x': { body: '好' },
        'https://a.example/in': to('https://10.0.0.1/x'),
        'https://a.example/named': to('https://inside.example/x'),
        'https://a.example/lost': to('https://nowhere.example/x'),
        'https://a.example/plain': to('http://a.example/x'),
        'https://a.example/loop': to('/loop'),
        'https://a.example/none': to(),
        'https://github.com/': to('https://a.example/x'),
        'https://proxied.example/': { body: '好' },
      },
      { 'inside.example': '192.168.0.9', 'proxied.example': '198.18.0.7' },
    );
    expect((await fetch(net, 'https://a.example/ok', { allowQuery: true })).status).toBe(200);
    expect((await fetch(net, 'https://proxied.example/x')).status).toBe(200);
    const refused = (path: string, options?: object) =>
      expect(fetch(net, `https://a.example/${path}`, options)).rejects;
    await refused('ok').toThrow('不允许包含查询参数');
    // Refused by the address itself, before anything is resolved. The next one has a harmless name
    // and is caught only by what that name resolves to.
    await refused('in').toThrow('禁止指向本机、回环或局域网地址');
    await refused('named').toThrow('解析到了私网或保留地址，已拦截');
    await refused('lost').toThrow('无法解析更新服务器主机名 (nowhere.example)');
    await refused('plain').toThrow('必须使用 HTTPS 协议');
    await refused('none').toThrow('但缺少 Location');
    net.asked.length = 0;
    await refused('loop').toThrow('重定向次数过多（>6）');
    // The first request and six followed redirects make seven. The seventh answer is one redirect
    // too many and is not followed.
    expect(net.asked).toHaveLength(7);
    net.asked.length = 0;
    await expect(fetch(net, 'https://github.com/x', { authoritativeOnly: true })).rejects.toThrow(
      '被重定向至非官方主机',
    );
    // Only GitHub was asked: the host of a redirect is judged before a request goes there.
    expect(net.asked).toHaveLength(1);
  });
});

describe('a download', () => {
  let folder: string;
  let served: string[];
  beforeEach(() => {
    [folder, served] = [temporaryFolder(), []];
  });
  // A node that sends 20,000 bytes and then stalls reaches at most 100,000 bytes a second over the
  // window of 200 ms, a tenth of what is demanded, so the tests need not wait long for it to be
  // given up.
  const patience = { connectMs: 5000, speedWindowMs: 200, minBytesPerSecond: 1_000_000 };
  // Each key becomes a node, in the order written and labelled from 节点1 on. `options` come last
  // and can replace the network, the patience or the progress callback.
  const download = (replies: Record<string, Reply>, signal = new AbortController().signal, options = {}) =>
    downloadInstaller(
      { version: '2.0.0', file: FILE, size: installer.length, sha512 },
      Object.keys(replies).map((url, index) => ({ url: url + FILE, label: `节点${index + 1}` })),
      {
        network: network(replies),
        folder,
        signal,
        // Notes the node at each report of progress, so the last entry names the one that
        // delivered.
        onProgress: ({ sourceLabel }) => served.push(sourceLabel),
        patience,
        ...options,
      },
    );

  test('goes on with the next node until one delivers what was described', async () => {
    const changed = Buffer.from(installer);
    // Flips one bit and keeps the size, so that nothing but the digest can tell the difference.
    changed[5]! ^= 1;
    // Lies there as if an earlier run had been killed. The folder must hold nothing but the
    // installer at the end, so the download has to clear this away too.
    writeFileSync(join(folder, `${FILE}.left-by-a-killed-program.part`), '');
    // Each node fails in its own way: an error status, one byte too few, twice the size with no
    // length announced, a wrong digest at the right size, and a stall after 20,000 bytes. Only the
    // sixth delivers what was described.
    const path = await download({
      'https://1.example/': { status: 500 },
      'https://2.example/': { body: installer.subarray(1) },
      'https://3.example/': { body: Buffer.concat([installer, installer]), length: false },
      'https://4.example/': { body: changed },
      'https://5.example/': { body: installer.subarray(0, 20_000), length: false, never: true },
      'https://6.example/': { body: installer },
    });
    expect(served.at(-1)).toBe('节点6');
    expect(readFileSync(path)).toEqual(installer);
    expect(readdirSync(folder)).toEqual([FILE]);
  });

  test('does not wait for a name that is looked up without end', async () => {
    // The promise never settles and heeds no signal, so only the limit on connecting can end the
    // wait. It is cut to 30 ms here.
    const lost = { ...network({}), resolve: () => new Promise<never>(() => {}) };
    const failing = download({ 'https://1.example/': {} }, undefined, {
      network: lost,
      patience: { ...patience, connectMs: 30 },
    });
    await expect(failing).rejects.toThrow('节点1: 连接 节点1 超时（>30ms）');
  });

  test('tells why every node failed, and leaves nothing', async () => {
    const failing = download({
      'https://1.example/': { status: 500 },
      'https://2.example/': { body: installer.subarray(0, 20_000), length: false, never: true },
    });
    // The message lists the nodes in the order they were tried, each with its own reason. The
    // speed is matched as any number because it depends on timing.
    await expect(failing).rejects.toThrow(
      /节点1: 节点1 返回 HTTP 500；节点2: 节点2 下载速率过低（\d+ KB\/s），自动切换节点/,
    );
    expect(readdirSync(folder)).toEqual([]);
  });

  test('is not begun anew at the next node when the disk is full', async () => {
    // Throws from the progress callback, with the code and the system call that Node gives when a
    // write finds the disk full.
    const full = () => {
      served.push('');
      throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC', syscall: 'write' });
    };
    const nodes = { 'https://1.example/': { body: installer }, 'https://2.example/': { body: installer } };
    await expect(download(nodes, undefined, { onProgress: full })).rejects.toThrow('磁盘空间已满');
    // The second node could have delivered, but trying it would have made a second entry. A full
    // disk is no fault of the node, so going on would not help.
    expect(served).toHaveLength(1);
  });

  test('ends at once when it is cancelled, though nothing arrives', async () => {
    const controller = new AbortController();
    const stalled = download(
      { 'https://1.example/': { length: false, never: true }, 'https://2.example/': {} },
      controller.signal,
    );
    // The 20 ms lie well within the window of 200 ms, so it is the cancelling that ends the
    // transfer and not its low speed. The reason given to `abort` has to come out, not the error
    // of the broken body.
    setTimeout(() => controller.abort(new Error('取消')), 20);
    await expect(stalled).rejects.toThrow('取消');
  });
});

const META = `${APP_LATEST_RELEASE_DOWNLOAD_BASE_URL}/release-meta.json`;
const YAML = `${APP_LATEST_RELEASE_DOWNLOAD_BASE_URL}/latest-linux.yml`;
const API = 'https://api.github.com/';
/**
 * Has to be among the built-in prefixes, as the preferences here name none of their own. Mirrored
 * addresses are the prefix followed by the whole address, so this one key answers for releases and
 * installers alike.
 */
const MIRROR = 'https://mirror-1.invalid/';
const meta = (version: string, rest: object = {}) => ({ body: { version, ...rest } });
/**
 * The key belongs to the machine that `start` describes: Linux on x64, run from an AppImage.
 */
const assets = { 'linux-x64-appimage': { file: FILE, size: installer.length, sha512 } };

describe('the updater', () => {
  let folder: string;
  let states: UpdaterState[];
  let opened: string[];
  let prefs: SourcePreferences;
  let askWindows: () => Promise<boolean>;
  beforeEach(() => {
    folder = temporaryFolder();
    [states, opened, prefs] = [[], [], { updateChannelMode: 'auto' }];
    askWindows = async () => true;
  });
  // Sets the real clock back even when the test that replaced it has failed.
  afterEach(() => vi.useRealTimers());

  function start(replies: Parameters<typeof network>[0], options: Partial<UpdaterOptions> = {}) {
    const appImage = join(folder, 'running.AppImage');
    // Written only when it is missing, so a second `start` in the same test keeps what is there.
    // The mode matters to the test that replaces the file.
    if (!existsSync(appImage)) writeFileSync(appImage, '旧', { mode: 0o640 });
    const net = network(replies);
    const updater = new AppUpdaterService({
      currentVersion: '1.0.0',
      isPackaged: true,
      hasAppUpdateConfig: true,
      userDataDir: folder,
      machine: { platform: 'linux', arch: 'x64', env: { APPIMAGE: appImage } },
      network: net,
      getSourcePreferences: () => prefs,
      onStateChange: (state) => states.push(state),
      handover: {
        // Goes through an arrow function so that a test can put another `askWindows` in place
        // after the updater has been built.
        prepareForInstallQuit: () => askWindows(),
        relaunchAs: (path) => opened.push(`relaunch ${path}`),
        quit: () => opened.push('quit'),
      },
      onInstallQuitFailed: () => opened.push('goes on'),
      openExternalUrl: (url) => opened.push(url),
      ...options,
    });
    // `asked` belongs to the network made here and stays empty when a test passes one of its own
    // in `options`.
    return Object.assign(updater, { asked: net.asked, appImage });
  }
  // Builds a new updater for each check, so no state is carried over from one to the next.
  const check = (replies: Parameters<typeof network>[0], silent = false) => start(replies).checkForUpdates({ silent });

  test('takes the installer from the first source that knows one, and the notes from another', async () => {
    const yaml = `version: 2.0.0\nfiles:\n  - url: ${FILE}\n    sha512: ${sha512}\n    size: ${installer.length}\n`;
    // The first source knows the version and the notes but no installer, so the second is asked
    // for that. Then nothing is lacking, and neither the API nor a mirror is asked.
    const updater = start({ [META]: meta('2.0.0', { releaseNotes: '快了' }), [YAML]: { body: yaml } });
    expect(await updater.checkForUpdates({ silent: false })).toMatchObject({
      status: 'available',
      availableVersion: '2.0.0',
      releaseNotes: '快了',
      trustLevel: 'authoritative',
    });
    expect(updater.asked).toEqual([META, YAML]);
  });

  // Each row gives the replies, the state after a check that the writer asked for, and the status
  // after a silent one. When the sources answer 404 there is no release, but when none can be
  // reached it is an error. The 1.0.0 of the first source stands although the API has 9.0.0. A
  // silent check falls back to idle on errors and when there is no release at all.
  test.each<[string, Record<string, Reply>, Partial<UpdaterState>, string]>([
    [
      'there is no release',
      { [META]: { status: 404 }, [YAML]: { status: 404 }, [API]: { status: 404 } },
      { status: 'not-available' },
      'idle',
    ],
    [
      'a draft is the newest',
      { [META]: { status: 404 }, [YAML]: { status: 404 }, [API]: { body: { tag_name: 'v9.0.0', draft: true } } },
      { status: 'not-available' },
      'idle',
    ],
    [
      'this is the newest',
      { [META]: meta('1.0.0'), [API]: { body: { tag_name: 'v9.0.0' } } },
      { status: 'not-available' },
      'not-available',
    ],
    [
      'there is no network',
      {},
      { status: 'error', errorMessage: '无法连接 GitHub 或加速更新服务器，请检查网络或切换更新源后重试。' },
      'idle',
    ],
    [
      'only a mirror answers',
      { [MIRROR]: meta('2.0.0', { assets }) },
      { status: 'available', trustLevel: 'mirror-unverified', releaseUrl: APP_RELEASES_URL },
      'available',
    ],
    ['a mirror sends without end', { [MIRROR]: { body: ' '.repeat(3_000_000) } }, { status: 'error' }, 'idle'],
  ])('when %s, it says so, and a silent check only what is of use', async (_, replies, state, silently) => {
    expect(await check(replies)).toMatchObject(state);
    expect((await check(replies, true)).status).toBe(silently);
  });

  test('installs nothing that only a mirror knows', async () => {
    // The mirror even gives a size and a digest that match the installer. They must not count,
    // because a mirror could describe whatever it serves.
    const updater = start({ [MIRROR]: meta('2.0.0', { assets }) });
    await updater.checkForUpdates({ silent: false });
    await expect(updater.downloadUpdate()).rejects.toThrow('尚未完成官方 SHA-512 直连核验');
    await expect(updater.installUpdate()).rejects.toThrow('禁止应用内静默安装');
  });

  test('downloads nothing that no authoritative source describes', async () => {
    const updater = start({
      [META]: { status: 404 },
      [YAML]: { status: 404 },
      [API]: { body: { tag_name: 'v2.0.0' } },
    });
    expect(await updater.checkForUpdates({ silent: false })).toMatchObject({ status: 'available' });
    // The API names a version but describes no installer, so `OwnSteps.download` throws. The
    // updater turns that into an error state, whereas a version known only from a mirror makes the
    // call itself reject.
    expect(await updater.downloadUpdate()).toMatchObject({
      status: 'error',
      errorMessage: expect.stringContaining('官方清单暂未包含当前平台的 SHA-512 校验信息'),
    });
  });

  // Brings an updater to the point where it can install. The description comes from an
  // authoritative source and the bytes from a mirror, which is allowed because they are checked
  // against that description.
  const ready = async (options?: Partial<UpdaterOptions>) => {
    const replies = { [META]: meta('2.0.0', { assets }), [`${MIRROR}https://github.com`]: { body: installer } };
    const updater = start(replies, options);
    await updater.checkForUpdates({ silent: true });
    expect(await updater.downloadUpdate()).toMatchObject({ status: 'downloaded', downloadProgress: { percent: 100 } });
    return updater;
  };

  test('replaces the running program and starts it anew', async () => {
    const updater = await ready();
    expect(await updater.installUpdate()).toEqual({ started: true });
    expect(readFileSync(updater.appImage)).toEqual(installer);
    // The old file had 0o640. The new one keeps that and gains the right of its owner to run it:
    // 0o640 with 0o100 makes 0o740.
    expect(statSync(updater.appImage).mode & 0o777).toBe(0o740);
    expect(opened).toEqual([`relaunch ${updater.appImage}`, 'quit']);
  });

  test('leaves the windows alone when one of them refuses', async () => {
    askWindows = async () => false;
    const updater = await ready();
    expect(await updater.installUpdate()).toEqual({ started: false });
    // The download is kept, so the writer can try to install again later.
    expect(updater.getState().status).toBe('downloaded');
    expect(opened).toEqual([]);
  });

  test('runs no installer that was changed while the windows were asked', async () => {
    // The three bytes are added after the download was checked and before the installer is used.
    // Only a check made after the windows have agreed can notice 81,003 bytes instead of 81,000.
    askWindows = async () => {
      appendFileSync(join(folder, 'pending-updates', FILE), '坏');
      return true;
    };
    const updater = await ready();
    await expect(updater.installUpdate()).rejects.toThrow('安装包体积不匹配');
    expect(readFileSync(updater.appImage, 'utf8')).toBe('旧');
    // The new program must not be left half written under a hidden name beside the running one.
    expect(readdirSync(folder).filter((name) => name.startsWith('.'))).toEqual([]);
    // The windows had already agreed to close, so they have to learn that the program stays.
    expect(opened).toEqual(['goes on']);
    expect(updater.getState().status).toBe('error');
  });

  test('writes through no link', async () => {
    mkdirSync(join(folder, 'x'));
    const link = join(folder, 'x/link.AppImage');
    // The link points to nothing until `start` writes the running program there. Replacing through
    // it would change a file other than the one named by APPIMAGE.
    symlinkSync(join(folder, 'running.AppImage'), link);
    const updater = await ready({ machine: { platform: 'linux', arch: 'x64', env: { APPIMAGE: link } } });
    await expect(updater.installUpdate()).rejects.toThrow('拒绝覆盖符号链接或目录');
  });

  test('forgets what came from the old sources when others are chosen', async () => {
    const updater = await ready();
    prefs = { updateChannelMode: 'github-direct' };
    updater.followNewSources();
    expect(updater.getState()).toMatchObject({ status: 'idle', channelMode: 'github-direct' });
    // `OwnSteps.forget` does not wait for the file to be deleted, so the test has to.
    await vi.waitFor(() => expect(readdirSync(join(folder, 'pending-updates'))).toEqual([]));

    const late = updater.checkForUpdates({ silent: false });
    // The preferences are the same as before; the call alone drops the check that is under way.
    // That check still resolves, with the idle state, and tells the windows nothing more.
    updater.followNewSources();
    const told = states.length;
    expect((await late).status).toBe('idle');
    expect(states).toHaveLength(told);
  });

  test('downloads from the new sources while an old one is still being looked up', async () => {
    const net = network({ [META]: meta('2.0.0', { assets }), [APP_RELEASES_URL]: { body: installer } });
    // Taken out before `resolve` is replaced, as the new function calls the old one for the other
    // hosts and would otherwise call itself.
    const { resolve } = net;
    const lookUp = vi.fn(() => new Promise<never>(() => {}));
    net.resolve = async (host) => (host.endsWith('.invalid') ? lookUp() : resolve(host));
    const updater = start({}, { network: net });
    await updater.checkForUpdates({ silent: false });
    // Not awaited, because it hangs on the name of the mirror. The sources are changed only once
    // that lookup has begun, or the test would miss the case it is for.
    void updater.downloadUpdate();
    await vi.waitFor(() => expect(lookUp).toHaveBeenCalled());
    prefs = { updateChannelMode: 'github-direct' };
    updater.followNewSources();
    await updater.checkForUpdates({ silent: false });
    // Has to succeed although the lookup of the old download never settles, so the new download
    // may not wait for the old one.
    expect((await updater.downloadUpdate()).status).toBe('downloaded');
  });

  test('looks once after the start, unless the writer does not want it', async () => {
    vi.useFakeTimers();
    const updater = start({});
    updater.scheduleStartupCheck(false);
    // Twice the delay of 2500 ms, so a check planned in spite of the setting would have shown
    // itself.
    await vi.advanceTimersByTimeAsync(5000);
    expect(states).toEqual([]);
    updater.scheduleStartupCheck(true);
    // One millisecond short of the delay; the next step completes the 2500 ms and the check
    // begins.
    await vi.advanceTimersByTimeAsync(2499);
    expect(states).toEqual([]);
    await vi.advanceTimersByTimeAsync(1);
    expect(states[0]?.status).toBe('checking');
  });

  test('goes the whole way through an updater that the packager brings', async () => {
    // Keeps one listener for each event, so that `tell` can play the packager's updater and raise
    // events at chosen moments.
    const listeners: Record<string, (told?: unknown) => void> = {};
    const tell = (event: string, told?: unknown) => listeners[event]!(told);
    const native = {
      on: (event: string, listener: (told: unknown) => void) => (listeners[event] = listener),
      checkForUpdates: vi.fn(async () => {}),
      downloadUpdate: vi.fn(async () => {}),
      quitAndInstall: vi.fn(() => {}),
    };
    // The replies are empty, so whatever is found from here on can only come through `native`. Its
    // flags can be examined at once because the constructor sets them.
    const updater = start({}, { nativeSteps: new NativeSteps(native as unknown as NativeUpdater) });
    expect(native).toMatchObject({ autoDownload: false, autoInstallOnAppQuit: true, allowPrerelease: false });
    const check = (silent = false) => updater.checkForUpdates({ silent });

    // The check ends without any event, and that counts as no new version.
    expect(await check()).toMatchObject({ status: 'not-available', activeSourceLabel: 'GitHub 官方源' });
    // A failure that only the event tells of.
    native.checkForUpdates.mockImplementationOnce(async () => tell('error', new Error('No published versions')));
    expect(await check()).toMatchObject({
      status: 'error',
      errorMessage: expect.stringContaining('暂未找到对应的自动更新清单'),
    });
    native.checkForUpdates.mockRejectedValueOnce(new Error('net::ERR_INTERNET_DISCONNECTED'));
    expect((await check(true)).status).toBe('idle');

    // Stays in force for later checks, unlike the implementations above that serve once.
    native.checkForUpdates.mockImplementation(async () =>
      tell('update-available', { version: 'v3.0.0', releaseNotes: '<p>新</p>', releaseDate: '2027-01-01' }),
    );
    // The version loses its "v" and the notes their markup, while the name is kept as it was
    // given.
    expect(await check(true)).toMatchObject({
      status: 'available',
      availableVersion: '3.0.0',
      releaseName: 'v3.0.0',
      releaseNotes: '新',
      releaseUrl: `${APP_RELEASES_URL}/tag/v3.0.0`,
      trustLevel: 'authoritative',
    });
    // The version was found under "auto", but the mode at the time of the download decides.
    prefs = { updateChannelMode: 'official-custom' };
    expect((await updater.downloadUpdate()).errorMessage).toContain('已拒绝回退下载');
    prefs = { updateChannelMode: 'auto' };
    native.downloadUpdate.mockRejectedValueOnce(new Error('坏了'));
    // A failed download does not forget the version, which is why it can be tried again below
    // without another check.
    expect(await updater.downloadUpdate()).toMatchObject({ status: 'error', errorMessage: '坏了' });

    states.length = 0;
    native.downloadUpdate.mockImplementationOnce(async () => {
      // The 100.1 has to be cut to 100 before a window sees it.
      tell('download-progress', { percent: 100.1, transferred: 9, total: 9, bytesPerSecond: 3 });
      tell('update-downloaded', { version: '3.0.1' });
    });
    const sourceLabel = 'GitHub 官方源';
    // The version is the one that was really downloaded, 3.0.1 instead of 3.0.0, while the notes
    // remain from the check. The speed goes back to 0 at the end.
    expect(await updater.downloadUpdate()).toMatchObject({
      status: 'downloaded',
      availableVersion: '3.0.1',
      releaseNotes: '新',
      downloadProgress: { percent: 100, transferred: 9, total: 9, bytesPerSecond: 0, sourceLabel },
    });
    // Three states are told: the start at 0, the progress report, and the finished download.
    expect(states.map(({ downloadProgress }) => downloadProgress?.percent)).toEqual([0, 100, 100]);

    askWindows = async () => false;
    expect(await updater.installUpdate()).toEqual({ started: false });
    expect(native.quitAndInstall).not.toHaveBeenCalled();
    askWindows = async () => true;
    expect(await updater.installUpdate()).toEqual({ started: true });
    expect(native.quitAndInstall).toHaveBeenCalledWith(true, true);
    // Comes after `installUpdate` has already reported that it started. Such a late failure has to
    // call off the quitting and show itself in the state.
    tell('error', new Error('装不上'));
    expect(opened).toEqual(['goes on']);
    expect(updater.getState()).toMatchObject({ status: 'error', errorMessage: '装不上' });
  });

  test('opens the download page where it cannot replace itself', async () => {
    // Without the packager's file `supportOf` answers "manual", even for an AppImage on Linux.
    const updater = start({ [META]: meta('2.0.0', { assets }) }, { hasAppUpdateConfig: false });
    await updater.checkForUpdates({ silent: false });
    expect((await updater.downloadUpdate()).status).toBe('available');
    expect(await updater.installUpdate()).toEqual({ started: false });
    // Both the download and the installation open the page, hence two entries. The address is that
    // of the first node, a mirror, since the writer has set no source of his own.
    expect(opened).toEqual(Array(2).fill(expect.stringMatching(/^https:\/\/mirror-1\.invalid\/.+\.AppImage$/)));
  });
});
