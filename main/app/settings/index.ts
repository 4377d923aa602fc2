export { registerSettingsIpcHandlers, type SettingsServices } from './operations';
export { AppSettingsStore } from './store';
