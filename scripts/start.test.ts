import { execFile, spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join, relative } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { NO_BROWSER } from '../host/browser/find';
import { acquireInstanceLock } from '../host/system/instance-lock';
import { temporaryFolder } from '../tests/temporary-folder';
import { database } from './setup.mjs';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
  const parts = ['package.json', 'package-lock.json', 'scripts', 'host'];
  for (const part of parts) cpSync(part, join(folder, part), { recursive: true });
});

function write(relPath: string, text: string, mode?: number): void {
  mkdirSync(join(folder, relPath, '..'), { recursive: true });
  writeFileSync(join(folder, relPath), text, { mode });
}

/** Resolves to what the terminal shows. */
function start(changed: Record<string, string> = {}): Promise<string> {
  const data = { QUILVANE_USER_DATA: join(folder, 'data'), QUILVANE_BROWSER: process.execPath };
  const options = { cwd: folder, env: { ...process.env, ...data, ...changed } };
  return new Promise((resolve) =>
    execFile(process.execPath, ['scripts/start.mjs'], options, (_, output, errors) => resolve(`${output}${errors}`)),
  );
}

test('whoever has no browser learns so before anything is installed', async () => {
  expect((await start({ QUILVANE_BROWSER: 'no-such-browser' })).trim()).toBe(NO_BROWSER);
  expect(existsSync(join(folder, 'node_modules'))).toBe(false);
});

test.each([
  ['22.16.0', 'win32', true],
  ['22.17.0', 'win32', false],
  ['23.11.1', 'win32', true],
  ['24.13.0', 'win32', true],
  ['26.0.0-rc.1', 'win32', false],
  ['20.20.2', 'darwin', true],
  ['20.20.2', 'linux', false],
  ['22.11.0', 'linux', true],
])('whether Node.js %s on %s is refused: %s', (version, platform, isRefused) => {
  const machine = `{ versions: { value: { node: '${version}' } }, platform: { value: '${platform}' } }`;
  const code = `Object.defineProperties(process, ${machine}); require('./scripts/node-version.cjs')`;
  const { status, stderr } = spawnSync(process.execPath, ['-e', code]);
  expect([status, stderr.includes('换上最新的版本')]).toEqual(isRefused ? [1, true] : [0, false]);
});

test('an update takes no files away from the running program', async () => {
  const lock = await acquireInstanceLock(join(folder, 'data'), () => true);
  expect(await start()).toContain('请先关掉它');
  expect(existsSync(join(folder, 'node_modules'))).toBe(false);
  lock?.release();
});

test('two starts at once, as a double click on the taskbar makes them, do not both install', async () => {
  write('tools/npm', '#!/bin/sh\n[ -e second ] || node scripts/start.mjs 2>second\nexit 1\n', 0o755);
  await start({ PATH: `${join(folder, 'tools')}${delimiter}${process.env.PATH}` });
  expect(readFileSync(join(folder, 'second'), 'utf8')).toContain('另一个终端');
});

test('nobody builds the program while another terminal does', async () => {
  write('node_modules/.quilvane-lock.json', readFileSync('package-lock.json', 'utf8'));
  write(relative('.', database), '');
  write('dist/.installer', `${process.pid}`);
  expect(await start()).toContain('另一个终端');
});

/** The version before is built, and has a package. Returns how to start a newer one with such an npm. */
function update() {
  write('node_modules/.quilvane-lock.json', '{ "packages": { "node_modules/former": {} } }');
  write('node_modules/former/index.js', 'console.log("the former version")');
  write('dist/.built', '');
  write('dist/main/main.js', 'import "former"');
  return (npm: string, changed: Record<string, string> = {}) => {
    write('tools/npm', `#!/bin/sh\n[ "$1" = --version ] && exit\n${npm}\n`, 0o755);
    return start({ PATH: `${join(folder, 'tools')}${delimiter}${process.env.PATH}`, ...changed });
  };
}

test.each([
  ['ENOTFOUND', '请检查网络'],
  ['CERT_HAS_EXPIRED', 'npm config delete registry'],
])(
  'whoever cannot install the packages of an update goes on with the version from before: %s',
  async (error, advice) => {
    const shown = await update()(`[ "$1" = ci ] && rm -rf node_modules\necho ${error}\nexit 1`);
    expect(shown).toContain(advice);
    expect(shown).toContain('the former version');
  },
);

test.each([
  ['dist/.installer', ''],
  ['node_modules/.quilvane-lock.json', '\0\0'],
])(
  'after a power cut in the middle of an update all packages are fetched; until then, the version from before opens: %s',
  async (file, left) => {
    const startWith = update();
    await startWith('rm node_modules/former/index.js\nkill -9 $PPID');
    // What was written last has not reached the disk. Windows leaves zeros in its place.
    write(file, left);
    const shown = await startWith('rm -rf node_modules\necho "npm $1"\nexit 1');
    expect(shown).toContain('npm ci');
    expect(shown).toContain('the former version');
  },
);

test('when a virus guard has removed the database, all packages are fetched again, but only once', async () => {
  const startWith = update();
  write('node_modules/.quilvane-lock.json', readFileSync('package-lock.json', 'utf8'));
  expect(await startWith('echo ENOTFOUND\nexit 1')).toContain('the former version');
  write('node_modules/.quilvane-lock.json', readFileSync('package-lock.json', 'utf8'));
  await startWith('echo "$1" >> asked');
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toMatch(/^ci\n/);
  await startWith('echo again >> asked');
  expect(readFileSync(join(folder, 'asked'), 'utf8')).not.toContain('again');
});

test('an older Linux gets a database of its own as soon as it has a compiler', async () => {
  const parts = 'node_modules/better-sqlite3';
  write('node_modules/.quilvane-lock.json', readFileSync('package-lock.json', 'utf8'));
  write(`${parts}/prebuilds/linux-${process.arch}.node`, '');
  write(`${parts}/deps/defines.gypi`, "    'SQLITE_ENABLE_FTS5',");
  const older =
    "Object.defineProperty(process,'versions',{value:{...process.versions,napi:'10'}});" +
    "process.report.getReport=()=>({header:{glibcVersionRuntime:'2.31'}})";
  const startWith = (compiler: string) => {
    write('tools/g++', `#!/bin/sh\n${compiler}\n`, 0o755);
    const PATH = `${join(folder, 'tools')}${delimiter}${process.env.PATH}`;
    return start({ PATH, NODE_OPTIONS: `--import=data:text/javascript,${older}` });
  };
  expect(await startWith('exit 1')).toContain('sudo apt install g++');
  await startWith('while [ "$1" != -o ]; do shift; done; echo > "$2"');
  expect(existsSync(join(folder, parts, 'build/Release/better_sqlite3.node'))).toBe(true);
});

test('on Windows, an interrupt ends npm with its shell', async () => {
  const onWindows = "--import=data:text/javascript,Object.defineProperty(process,'platform',{value:'win32'})";
  write('tools/taskkill', '#!/bin/sh\necho "$@" > killed\n', 0o755);
  await update()('kill -INT $(cat dist/.installer)\nsleep 1', { NODE_OPTIONS: onWindows, comspec: '/bin/sh' });
  expect(readFileSync(join(folder, 'killed'), 'utf8')).toMatch(/^\/PID \d+ \/T \/F$/m);
});

test('whoever has a Windows that refuses the builder learns what to switch off', async () => {
  const builder = `node_modules/@rolldown/binding-win32-${process.arch}-msvc`;
  write(`${builder}/package.json`, '{ "main": "builder.node" }');
  write(`${builder}/builder.node`, 'unsigned');
  expect((await update()('exit 0')).trim().split('\n').slice(1)).toEqual([
    expect.stringContaining('关掉「智能应用控制」'),
  ]);
});
