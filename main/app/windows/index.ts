export type { PopoutBinding } from './bindings';
export { configureApplicationMenu } from './chrome';
export { MainWindowManager } from './manager';
