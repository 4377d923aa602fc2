import { assertSafeCliModelId, resolveEffectiveCliModelAndEffort } from '#shared/cli-models';
import type { ReasoningEffort } from '#shared/reasoning-efforts';
import { CLI_DEFAULT_MODEL_ID } from '#shared/records/settings';
import type { CliTurnInput } from './driver';

/** What a tool is told of the writer's choice. Where something is missing, the tool decides. */
export function chosenModel({
  instance,
  modelId,
  reasoningEffort,
}: Pick<CliTurnInput, 'instance' | 'modelId' | 'reasoningEffort'>): { model?: string; effort?: ReasoningEffort } {
  const { effectiveModelId, effectiveEffort: effort } = resolveEffectiveCliModelAndEffort(
    instance.id,
    instance.probe.models,
    modelId,
    reasoningEffort,
  );
  return {
    effort,
    model: effectiveModelId === CLI_DEFAULT_MODEL_ID ? undefined : assertSafeCliModelId(effectiveModelId),
  };
}
