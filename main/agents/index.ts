export { checkAcpManuscriptGuard, hasMutatingOrShellRawInput } from './acp/manuscript-guard';
export type * from './driver';
export { type Environment, resolveCommandBinary } from './executables';
export { HarnessRegistry } from './harnesses';
export type { IsolatedOpencode, IsolatedOpencodeInput } from './isolated-opencode';
export { type CliProcessOptions, type CliProcessResult, streamCliProcess } from './process';
export { CliRegistry } from './registry';
export { killChildProcessTree, RunningProgram } from './running-program';
export { resolveSpawnCommand } from './spawn-command';
