export { startUpdater } from './start';
