// npm start: installs and builds what is missing, then opens the window.
import { prepareProgram } from './build.mjs';
import { root, stop } from './setup.mjs';

try {
  await prepareProgram();
} catch (error) {
  stop(`无法准备程序：${error.message}`);
}
process.chdir(root);
await import('../dist/main/main.js');
