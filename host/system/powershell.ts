import { join } from 'node:path';
import type { Command } from './command';

/**
 * Runs a script in the PowerShell of Windows.
 * The script finds what it works on as `$sent`. That travels beside the script, never inside it, so
 * no text can become code. What the script writes arrives as UTF-8.
 */
export function powerShell(script: string, sent: unknown = null): Required<Command> {
  const whole = `
    $ErrorActionPreference = 'Stop'
    [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
    $sent = ConvertFrom-Json $env:QUILVANE_SENT
    ${script}`;
  return [
    windowsProgram('System32\\WindowsPowerShell\\v1.0\\powershell.exe'),
    ['-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand', Buffer.from(whole, 'utf16le').toString('base64')],
    { env: { ...process.env, QUILVANE_SENT: JSON.stringify(sent) } },
  ];
}

/** A program that comes with Windows, by its path in the system's folder. */
export const windowsProgram = (path: string) => join(process.env.SystemRoot ?? 'C:\\Windows', path);

/**
 * For scripts that show windows: an unseen `$owner` that keeps them in front. It also has to be the
 * first window, because the first one of a process without a console stays hidden.
 */
export const WINDOWS_OWNER = `
  Add-Type -AssemblyName System.Windows.Forms
  [Windows.Forms.Application]::EnableVisualStyles()
  $owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
  $owner.Show()`;
