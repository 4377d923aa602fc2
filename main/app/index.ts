export type { PopoutBinding, PopoutBoardBinding, PopoutFileBinding } from './windows';
