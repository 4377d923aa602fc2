import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { prepareProfile } from './profile';

const OURS = { translate: { enabled: false }, credentials_enable_service: false };

test.each([
  ['none yet', null, {}],
  [
    'those of an earlier run, in which a page had been enlarged',
    '{"translate":{"enabled":true,"kept":1},"partition":{"kept":2,"per_host_zoom_levels":{"x":{"app.invalid":1}}}}',
    { translate: { enabled: false, kept: 1 }, partition: { kept: 2 } },
  ],
  ['unreadable ones', '{"translate', {}],
])('the browser gets our settings where it has %s', (_, before, after) => {
  const folder = temporaryFolder();
  const file = join(folder, 'Default/Preferences');
  mkdirSync(join(folder, 'Default'));
  if (before !== null) writeFileSync(file, before);
  prepareProfile(folder, { width: 800, height: 600 }, []);
  const settings = JSON.parse(readFileSync(file, 'utf8'));
  expect(settings).toMatchObject({ ...OURS, ...after });
  expect(settings.partition ?? {}).not.toHaveProperty('per_host_zoom_levels');
});
