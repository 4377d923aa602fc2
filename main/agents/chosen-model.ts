import { assertSafeCliModelId, resolveEffectiveCliModelAndEffort } from '#shared/cli-models';
import type { ReasoningEffort } from '#shared/reasoning-efforts';
import type { CliModelOption } from '#shared/records/agents';
import { CLI_DEFAULT_MODEL_ID } from '#shared/records/settings';
import type { CliTurnInput } from './driver';

/**
 * What a tool is told of the writer's choice. Where something is missing, the tool decides. `listed` are the models that
 * it has just named itself; those of its last probe are forgotten with each start of the application.
 */
export function chosenModel(
  { instance, modelId, reasoningEffort }: Pick<CliTurnInput, 'instance' | 'modelId' | 'reasoningEffort'>,
  listed: readonly CliModelOption[] = [],
): { model?: string; effort?: ReasoningEffort } {
  const { effectiveModelId, effectiveEffort: effort } = resolveEffectiveCliModelAndEffort(
    instance.id,
    [...instance.probe.models, ...listed],
    modelId,
    reasoningEffort,
  );
  return {
    effort,
    model: effectiveModelId === CLI_DEFAULT_MODEL_ID ? undefined : assertSafeCliModelId(effectiveModelId),
  };
}
