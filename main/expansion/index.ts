export { startExpansion } from './operations';
