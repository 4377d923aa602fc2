// npm test: every check, then the journeys through real windows.
import { buildWhenStale } from './build.mjs';
import { installWhenMissing, run } from './setup.mjs';

try {
  await installWhenMissing();
  await buildWhenStale();
  await run('node', ['scripts/check.mjs']);
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
