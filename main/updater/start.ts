/*
 * Builds the updater out of what the running program offers and answers the windows' requests with
 * it over IPC. Changes of state flow the other way and are broadcast to the windows. The check
 * after the start is planned last, and the caller gets the updater back with a `stop` that
 * disposes of it.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { APP_VERSION_FALLBACK } from '#shared/app';
import { followUp } from '../follow-up';
import type { Area, Ground } from '../ground';
import { loadedLater } from '../loaded-later';
import { AppUpdaterService, type UpdaterOptions } from './service';
import { cleanVersion } from './versions';

/** `given` replaces what tests, or a build with an updater of its packager's, have another of. */
export function startUpdater(
  { host, ipc, settings, windows, userData }: Ground,
  given: Partial<Pick<UpdaterOptions, 'network' | 'hasAppUpdateConfig' | 'nativeSteps'>> = {},
): Area & { updater: AppUpdaterService } {
  const { closeCoordinator } = windows;
  const { platform } = host;
  const updater = new AppUpdaterService({
    currentVersion: cleanVersion(host.appVersion) || APP_VERSION_FALLBACK,
    isPackaged: host.isPackaged,
    hasAppUpdateConfig: existsSync(join(host.resourcesPath, 'app-update.yml')),
    userDataDir: userData,
    // There is one installer for Windows, which runs on its other processors too.
    machine: { platform, arch: platform === 'win32' ? 'x64' : host.arch, env: process.env },
    network: loadedLater(async () => (await import('./internet')).internet),
    // Loads the settings at each call instead of once here, so that a later choice of sources is
    // seen.
    getSourcePreferences: () => settings.load(),
    onStateChange: (state) => windows.broadcastToWindows('updater:stateChanged', state),
    handover: {
      prepareForInstallQuit: () => closeCoordinator.requestAllWindowsApprovalForInstall(),
      relaunchAs: (executable) => host.relaunchAs(executable),
      quit: () => host.quit(),
    },
    onInstallQuitFailed: () => closeCoordinator.callOffQuit(),
    openExternalUrl: (url) => void followUp('opening a download page', () => host.shell.openExternal(url)),
    ...given,
  });
  // A check that comes without options counts as one the writer asked for: `silent` becomes false.
  ipc.register({
    'updater:getState': () => updater.getState(),
    'updater:check': (options) => updater.checkForUpdates({ silent: Boolean(options?.silent) }),
    'updater:download': () => updater.downloadUpdate(),
    'updater:install': () => updater.installUpdate(),
    'updater:openReleasePage': () => updater.openReleasePage(),
    'updater:openDownloadUrl': () => updater.openDownloadUrl(),
  });
  // Comes after the handlers, so that a window told of the check can already ask for the state.
  updater.scheduleStartupCheck(settings.load().autoCheckUpdates);
  return { updater, stop: () => updater.dispose() };
}
