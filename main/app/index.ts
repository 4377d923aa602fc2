export type { MainWindowManager, PopoutBinding, PopoutBoardBinding, PopoutFileBinding } from './windows';
