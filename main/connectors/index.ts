export { startConnectors } from './start';
