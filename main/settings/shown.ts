import type { HostWindow } from '#host';
import type { AppSettings, CustomCliConfig } from '#shared/records/settings';
import type { Sender } from '../ipc';

interface Windows {
  readonly mainWindow: HostWindow | null;
}

/**
 * The settings as the asking window may see them. The environment variables of the writer's own agent tools often hold
 * keys, so only the main window gets them: these tools are edited there.
 */
export const settingsFor = ({ window }: Sender, { mainWindow }: Windows, settings: AppSettings): AppSettings =>
  window === mainWindow ? settings : settingsForPopouts(settings);

export const settingsForPopouts = (settings: AppSettings): AppSettings => ({
  ...settings,
  customClis: settings.customClis.map(withoutVariables),
});

export const withoutVariables = ({ envVars: _, ...cli }: CustomCliConfig): CustomCliConfig => cli;
