export { checkAcpManuscriptGuard, hasMutatingOrShellRawInput } from './acp/manuscript-guard';
export type * from './driver';
export { type Environment, resolveCommandBinary } from './executables';
export { HarnessRegistry } from './harnesses';
export { LineCutter } from './lines';
export { callProcess } from './own-process';
export { streamCliProcess } from './process';
export { CliRegistry } from './registry';
export { RunningProgram } from './running-program';
