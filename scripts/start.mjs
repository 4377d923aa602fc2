// npm start: installs and builds what is missing, then opens the window.
import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { appDataFolder, isRunning } from '../host/system/running-instance.js';
import { prepareProgram } from './build.mjs';
import { installed, root, stop } from './setup.mjs';

/** Npm takes packages for whole of which it has left a part when an update was broken off. */
const mayLackParts = statSync(installed, { throwIfNoEntry: false })?.size === 0;

try {
  // An update would replace the files that the running program still needs.
  if (await isRunning(process.env.QUILVANE_USER_DATA ?? join(appDataFolder(), 'Quilvane'))) {
    console.log('岫檀铃已经打开了，它的窗口现在在前面。刚更新过的话，请先关掉它，再运行一次。');
    process.exit();
  }
  await prepareProgram({ orFormer: true });
  process.chdir(root);
  // Fails only when a part of the program is missing. Whatever goes wrong later is the program's own affair.
  await import('../dist/main/main.js');
} catch (error) {
  // The next time, all are fetched.
  if (mayLackParts) rmSync(installed, { force: true });
  stop(`无法准备程序：${error.message}`);
}
