import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../tests/temporary-folder';
import type { HostWindow, MessageOptions } from '../../index';
import { kdialogForPaths, zenityForButton, zenityForPaths } from './linux';
import { macosCommand } from './macos';
import type { PathQuestion } from './way';
import { windowsDialogs, windowsPaths } from './windows';

const save: PathQuestion = {
  kind: 'save',
  title: '导出《$(x)》为 TXT',
  filters: [{ name: '纯文本文件', extensions: ['txt', 'md'] }],
  multiple: false,
  folder: '/书',
  name: '-长夜.txt',
};
const open: PathQuestion = { ...save, kind: 'open', title: '导入', multiple: true, name: '' };
const folder: PathQuestion = { ...open, kind: 'folder', filters: [], multiple: false };
const message: MessageOptions = {
  type: 'question',
  title: '确认',
  message: '<b>书</b>？',
  detail: '目标目录：\\n',
  buttons: ['取消', '挂载', '其他'],
  defaultButton: 1,
  cancelButton: 0,
};

test.each([
  [
    zenityForPaths(save),
    '--file-selection|--title=导出《$(x)》为 TXT|--filename=/书/-长夜.txt|--save|--confirm-overwrite|--file-filter=纯文本文件 | *.[tT][xX][tT] *.[mM][dD]',
  ],
  [
    zenityForPaths(open),
    '--file-selection|--title=导入|--filename=/书/|--multiple|--separator=//|--file-filter=纯文本文件 | *.[tT][xX][tT] *.[mM][dD]',
  ],
  [zenityForPaths(folder), '--file-selection|--title=导入|--filename=/书/|--directory'],
  [
    zenityForButton(message),
    '--info|--no-markup|--title=确认|--text=<b>书</b>？\n\n目标目录：\\n|--width=420|--ok-label=挂载|--extra-button=取消|--extra-button=其他',
  ],
  [kdialogForPaths(save), '--title|导出《$(x)》为 TXT|--getsavefilename|/书/-长夜.txt|纯文本文件 (*.txt *.md)'],
  [kdialogForPaths(open), '--title|导入|--multiple|--separate-output|--getopenfilename|/书/|纯文本文件 (*.txt *.md)'],
  [kdialogForPaths(folder), '--title|导入|--getexistingdirectory|/书/'],
])('%s', ([, args], expected) => {
  expect(args.join('|')).toBe(expected);
});

test('nothing that is asked becomes part of a script for Windows', () => {
  const [, args, options] = windowsPaths(save);
  const [, other] = windowsPaths({ ...save, title: "'; exit; '", name: '另一个' });
  expect(args).toEqual(other);
  expect(JSON.parse(options!.env!.QUILVANE_SENT!)).toMatchObject({
    title: save.title,
    filter: '纯文本文件|*.txt;*.md',
  });
});

test.skipIf(process.platform === 'win32')('a slow dialog of Windows outlives what is asked meanwhile', async () => {
  const system = temporaryFolder();
  const untilChosen = '#!/bin/sh\nuntil [ -e "$SystemRoot/chosen" ]; do sleep 0.01; done\nprintf /书';
  writeFileSync(join(system, 'System32\\WindowsPowerShell\\v1.0\\powershell.exe'), untilChosen, { mode: 0o755 });
  vi.stubEnv('SystemRoot', system);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const window = { on: () => () => {} } as unknown as HostWindow;
  const first = windowsDialogs.askPaths(folder, window);
  const notice = windowsDialogs.askButton({ ...message, buttons: ['知道了'] }, window);
  const second = windowsDialogs.askPaths(folder, window);
  writeFileSync(join(system, 'chosen'), '');
  expect(await Promise.all([first, notice, second])).toEqual([['/书'], 0, []]);
  expect(await windowsDialogs.askPaths(folder, window)).toEqual(['/书']);

  // One that nobody sees does not keep the window from asking ever again.
  rmSync(join(system, 'chosen'));
  const unseen = windowsDialogs.askPaths(folder, window);
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 20_000);
  const next = windowsDialogs.askPaths(folder, window);
  writeFileSync(join(system, 'chosen'), '');
  expect(await Promise.all([unseen, next])).toEqual([[], ['/书']]);
});

/** Runs the script for macOS against a system that notes what it is told to do. */
function onMacos(question: unknown, system: Record<string, (...args: never[]) => unknown>): [unknown, unknown[]] {
  const [, args] = macosCommand(question);
  const calls: unknown[] = [];
  const app = new Proxy(
    {},
    {
      get:
        (_, name: string) =>
        (...details: never[]) => {
          calls.push([name, ...details]);
          return system[name]?.(...details);
        },
      set: () => true,
    },
  );
  const context = { Application: { currentApplication: () => app }, Path: String, sent: args.slice(4) };
  return [JSON.parse(runInNewContext(`${args[3]}; run(sent)`, context)), calls];
}

test('macOS is asked in its own words', () => {
  const dismissed = () => {
    throw Object.assign(new Error('User canceled.'), { errorNumber: -128 });
  };
  const [paths, calls] = onMacos({ ...open, extensions: ['txt'] }, { chooseFile: () => ['/a.txt', '/b.txt'] });
  expect(paths).toEqual(['/a.txt', '/b.txt']);
  expect(calls.at(-1)).toEqual([
    'chooseFile',
    { withPrompt: '导入', defaultLocation: '/书', ofType: ['txt'], multipleSelectionsAllowed: true, invisibles: false },
  ]);
  expect(onMacos(save, { chooseFileName: () => '/书/a.txt' })[0]).toEqual(['/书/a.txt']);
  expect(onMacos(folder, { chooseFolder: dismissed })[0]).toBeNull();
  const alert = { ...message, kind: 'message' };
  expect(onMacos(alert, { displayAlert: () => ({ buttonReturned: '其他' }) })[0]).toBe(2);
  expect(onMacos(alert, { displayAlert: dismissed })[0]).toBeNull();
});
