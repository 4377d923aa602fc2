export {
  type Environment,
  homeFolder,
  locateProgram,
  type NamedProgram,
  resolveCommandBinary,
} from './executables';
export { LineCutter } from './lines';
export { callProcess } from './own-process';
export { CANCELLED, type CliProcessOptions, streamCliProcess } from './process';
export { RunningProgram } from './running-program';
