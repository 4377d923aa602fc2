import { mergeModelOptions } from '#shared/cli-models';
import type { CliInstance, CliModelOption, CliProbeResult } from '#shared/records/agents';
import { isPlainObject, trimmedText } from '#shared/values';
import { attempt } from '../../attempt';
import { streamCliProcess } from '../../programs';
import type { CliExpansionInput, CliExpansionResult } from '../driver';
import { buildExternalCliEnv } from '../environment';
import { AGY_AUTH_HINT } from '../logins';
import { readyMessage } from '../probe';
import { probeFolder } from '../probe-folder';
import { AcpGenericDriver } from './driver';
import { isAcpAuthError } from './error';

/** Antigravity lists its models with a command of its own. */
export class AgyCliDriver extends AcpGenericDriver {
  constructor() {
    super(AGY_AUTH_HINT);
  }

  override async probe(instance: CliInstance, signal?: AbortSignal): Promise<CliProbeResult> {
    const result = await super.probe(instance, signal);
    const { commandPath, status, models, defaultModelId } = result;
    if (!commandPath || status === 'auth_required' || models.length > 0) return result;
    try {
      const { stdout, stderr, exitCode } = await streamCliProcess(commandPath, ['models'], {
        cwd: probeFolder(),
        env: buildExternalCliEnv(process.env, instance.customConfig?.envVars),
        signal,
        timeoutMs: 6000,
      });
      if (isAcpAuthError(stderr, stdout)) {
        const message = '检测到 Antigravity CLI 尚未登录';
        return { ...result, status: 'auth_required', authHint: AGY_AUTH_HINT, message };
      }
      const listed = exitCode === 0 ? parseAgyModelsOutput(stdout) : [];
      if (listed.length === 0) return result;
      const known = mergeModelOptions(listed, instance.customConfig?.customModels);
      const message = readyMessage(known);
      return { ...result, status: 'ready', models: known, defaultModelId: defaultModelId ?? known[0]?.id, message };
    } catch {
      return result;
    }
  }

  override async runExpansion(input: CliExpansionInput): Promise<CliExpansionResult> {
    if (!input.instance.commandPath) throw new Error('未检测到 agy 可执行文件');
    return super.runExpansion(input);
  }
}

/** Reads a list of models, which is JSON or a text for people. */
function parseAgyModelsOutput(stdout: string): CliModelOption[] {
  const parsed: unknown = attempt(() => JSON.parse(stdout));
  const listed = isPlainObject(parsed) ? parsed.models : parsed;
  const found = Array.isArray(listed) ? withoutRepetition(listed.map(modelOf)) : [];
  return found.length > 0 ? found : withoutRepetition(stdout.split('\n').map(modelOfLine));
}

type Named = { id: string; name: string } | null;

function modelOf(item: unknown): Named {
  const { id, modelId, name } = isPlainObject(item) ? item : { id: item };
  const used = trimmedText(id) ?? trimmedText(modelId);
  return used ? { id: used, name: trimmedText(name) ?? used } : null;
}

function modelOfLine(text: string): Named {
  const line = text.trim();
  if (/^available|models?:|---/i.test(line)) return null;
  const [id = ''] = line.replace(/^[-*•]\s*/, '').split(/\s/);
  return /^[a-z\d][\w.:/-]{1,80}$/i.test(id) ? { id, name: id } : null;
}

function withoutRepetition(models: readonly Named[]): CliModelOption[] {
  const byId = new Map<string, CliModelOption>();
  for (const model of models) if (model && !byId.has(model.id)) byId.set(model.id, { ...model, source: 'probed' });
  return [...byId.values()];
}
