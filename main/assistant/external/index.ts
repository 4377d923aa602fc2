export { executeExternalCliTurn } from './turn';
