// npm start: installs and builds what is missing, then opens the window.
import { join } from 'node:path';
import { appDataFolder, isRunning } from '../host/system/running-instance.js';
import { prepareProgram } from './build.mjs';
import { root, stop } from './setup.mjs';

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
  stop(`无法准备程序：${error.message}`);
}
