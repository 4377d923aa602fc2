export { checkAcpManuscriptGuard, hasMutatingOrShellRawInput } from './acp/manuscript-guard';
export type * from './driver';
export { HarnessRegistry } from './harnesses';
export { CliRegistry } from './registry';
export { startAgents } from './start';
