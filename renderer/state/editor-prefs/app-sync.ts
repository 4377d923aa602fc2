import type { AppSettings, ExpansionPrefs } from '#shared/records/settings';
import { answered, newestOnly } from '../bridge';

let listener: (settings: AppSettings) => void = () => {};
let timer: ReturnType<typeof setTimeout> | undefined;
let underway = false;
const request = newestOnly();

/** The one listener that gets the settings as they are after the newest change was sent. */
export function registerAppSettingsSyncListener(onSettings: (settings: AppSettings) => void): void {
  listener = onSettings;
}

/** While this window's own change is on its way, what the settings say is older. */
export const isSyncPending = (): boolean => timer !== undefined || underway;

/** Hands the expansion preferences to the back end; a newer call makes one that still waits void. */
export function syncToAppSettings(expansionPrefs: ExpansionPrefs, delayMs: number): void {
  const isNewest = request();
  clearTimeout(timer);
  timer = undefined;
  const send = async () => {
    timer = undefined;
    const settings = globalThis.novelApi?.settings;
    if (!settings) return;
    underway = true;
    const answer = await answered(settings.updateApp({ expansionPrefs }));
    if (!isNewest()) return;
    underway = false;
    if (answer.ok) listener(answer.data);
  };
  if (delayMs > 0) timer = setTimeout(send, delayMs);
  else void send();
}
