import { assertSafeCliModelId, resolveEffectiveCliModelAndEffort } from '#shared/cli-models';
import type { ReasoningEffort } from '#shared/reasoning-efforts';
import type { CliModelOption } from '#shared/records/agents';
import { CLI_DEFAULT_MODEL_ID } from '#shared/records/settings';
import type { CliTurnInput } from './driver';

type Choice = Pick<CliTurnInput, 'instance' | 'modelId' | 'reasoningEffort'>;

/** Where something is missing, the tool decides. */
interface Named {
  model?: string;
  effort?: ReasoningEffort;
}

/**
 * The writer's choice as the tool itself calls it: "gpt-5" with the effort "high" may be "gpt-5-high" there. `listed` are
 * the models that it has just named; those of its last probe are forgotten with each start of the application.
 */
export function namedModel(
  { instance, modelId, reasoningEffort }: Choice,
  listed: readonly CliModelOption[] = [],
): Named {
  const isOpen = [CLI_DEFAULT_MODEL_ID, ''].includes(modelId.trim());
  const { effectiveModelId, effectiveEffort: effort } = resolveEffectiveCliModelAndEffort(
    instance.id,
    [...instance.probe.models, ...listed],
    // For a tool of their own the writer may have named a default.
    (isOpen && instance.customConfig?.defaultModel) || modelId,
    reasoningEffort,
  );
  return { effort, model: effectiveModelId === CLI_DEFAULT_MODEL_ID ? undefined : effectiveModelId };
}

/** The same for tools whose arguments we write: none may take the name of a model for an option or for several words. */
export function chosenModel(choice: Choice, listed?: readonly CliModelOption[]): Named {
  const { model, effort } = namedModel(choice, listed);
  return { effort, model: model && assertSafeCliModelId(model) };
}
