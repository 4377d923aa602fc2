// npm test: every check, then the journeys through real windows.
import { installTestToolsWhenMissing } from './browser.mjs';
import { prepareProgram } from './build.mjs';
import { run } from './setup.mjs';

try {
  await prepareProgram();
  await installTestToolsWhenMissing();
  await run('node', ['scripts/check.mjs']);
  await run('node', ['node_modules/vitest/vitest.mjs', 'run', '--config', 'tests/journeys/vitest.config.ts']);
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
