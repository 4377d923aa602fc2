// npm test: every check, then the journeys through real windows.
import { installBrowserWhenMissing, installScreenWhenMissing } from './browser.mjs';
import { buildWhenStale } from './build.mjs';
import { installWhenMissing, run } from './setup.mjs';

try {
  await installWhenMissing();
  await buildWhenStale();
  await run('node', ['scripts/check.mjs']);
  await installBrowserWhenMissing();
  await installScreenWhenMissing();
  await run('node', ['node_modules/vitest/vitest.mjs', 'run', '--config', 'tests/journeys/vitest.config.ts']);
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
