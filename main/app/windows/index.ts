export type { PopoutBinding, PopoutBoardBinding, PopoutFileBinding } from './bindings';
export { configureApplicationMenu } from './chrome';
export { MainWindowManager } from './manager';
