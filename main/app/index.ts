export { registerSettingsIpcHandlers, type SettingsServices } from './settings/operations';
export { AppSettingsStore } from './settings/store';
export type { PopoutBinding, PopoutBoardBinding, PopoutFileBinding } from './windows';
