// npm test: every check, then the journeys through real windows.
import { installScreenWhenMissing } from './browser.mjs';
import { prepareProgram } from './build.mjs';
import { run } from './setup.mjs';

try {
  await prepareProgram();
  await run('node', ['scripts/check.mjs']);
  await installScreenWhenMissing();
  await run('node', ['node_modules/vitest/vitest.mjs', 'run', '--config', 'tests/journeys/vitest.config.ts']);
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
