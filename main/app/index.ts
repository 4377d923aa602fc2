export { registerSettingsIpcHandlers, type SettingsServices } from './settings/operations';
export { AppSettingsStore } from './settings/store';
export type { MainWindowManager, PopoutBinding, PopoutBoardBinding, PopoutFileBinding } from './windows';
