import type { Area, Ground } from '../ground';
import { HarnessRegistry } from './harnesses';
import { registerAgentIpcHandlers } from './operations';
import { CliRegistry } from './registry';

/** Starts what knows the agent tools on the writer's computer. None of them is looked for yet. */
export function startAgents(ground: Ground): Area & { clis: CliRegistry; harnesses: HarnessRegistry } {
  const clis = new CliRegistry({ settingsStore: ground.settings });
  const harnesses = new HarnessRegistry(ground.userData);
  registerAgentIpcHandlers(ground, { clis, harnesses });
  return { clis, harnesses, stop: () => clis.stop() };
}
