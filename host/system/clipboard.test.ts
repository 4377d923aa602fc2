import { chmodSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../tests/temporary-folder';
import { readClipboardText } from './clipboard';

afterEach(() => vi.unstubAllEnvs());

test.skipIf(process.platform !== 'linux')(
  'a tool for another kind of desktop says nothing about the clipboard, and on Windows none is asked',
  async () => {
    const folder = temporaryFolder();
    const tool = join(folder, 'xclip');
    writeFileSync(tool, '#!/bin/sh\nexit 1\n');
    chmodSync(tool, 0o755);
    vi.stubEnv('PATH', folder);
    vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0');
    vi.stubEnv('DISPLAY', '');
    await expect(readClipboardText()).rejects.toThrow();
    vi.stubEnv('DISPLAY', ':0');
    expect(await readClipboardText()).toBe('');

    renameSync(tool, join(folder, 'System32\\WindowsPowerShell\\v1.0\\powershell.exe'));
    vi.stubEnv('SystemRoot', folder);
    vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
    await expect(readClipboardText()).rejects.toThrow();
  },
);
