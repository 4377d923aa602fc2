export { AppSettingsStore } from './settings/store';
export type { MainWindowManager, PopoutBinding } from './windows';
