// npm start: installs and builds what is missing, then opens the window.
import { installBrowserWhenMissing } from './browser.mjs';
import { buildWhenStale } from './build.mjs';
import { installWhenMissing, root, stop } from './setup.mjs';

try {
  await installWhenMissing();
  await buildWhenStale();
  await installBrowserWhenMissing();
} catch (error) {
  stop(`无法准备程序：${error.message}`);
}
process.chdir(root);
await import('../dist/main/main.js');
