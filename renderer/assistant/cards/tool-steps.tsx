import { CheckCircle } from '#icon/CheckCircle';
import { WarningCircle } from '#icon/WarningCircle';
import type { ToolStep } from '#shared/records/assistant';

/** What is shown for one step, or for several in a row that did the same. */
interface ToolStepRow extends Omit<ToolStep, 'tool'> {
  count: number;
}

/** Folds steps that follow each other, use the same tool on the same file, and have not failed. */
export function collapseToolSteps(steps: readonly ToolStep[]): ToolStepRow[] {
  const rows: ToolStepRow[] = [];
  steps.forEach(({ tool, ...step }, at) => {
    const before = steps[at - 1];
    const row = rows.at(-1);
    const repeats =
      before?.tool === tool &&
      before.label === step.label &&
      before.targetPath === step.targetPath &&
      before.status !== 'error' &&
      step.status !== 'error';
    if (!row || !repeats) {
      rows.push({ ...step, id: `${at} ${step.id}`, count: 1 });
      return;
    }
    row.count++;
    if (step.status === 'running') row.status = 'running';
    if (step.durationMs) row.durationMs = (row.durationMs ?? 0) + step.durationMs;
    row.detail = step.detail ?? row.detail;
  });
  return rows;
}

/** The tools that the assistant has used, in order. */
export function ToolStepsTrace({ steps }: { steps: readonly ToolStep[] }) {
  const rows = collapseToolSteps(steps);
  if (rows.length === 0) return null;
  return (
    <ol className="steps">
      {rows.map(({ id, label, status, count, durationMs = 0, targetPath, detail }) => (
        <li key={id} className={`step ${status === 'error' ? 'is-failed' : ''}`}>
          <StatusSign status={status} />
          <b>
            {label}
            {count > 1 && ` ×${count}`}
          </b>
          {durationMs > 0 && <small>{durationMs}ms</small>}
          {targetPath && <span>{targetPath}</span>}
          {detail && <span className="step-detail">{detail}</span>}
        </li>
      ))}
    </ol>
  );
}

function StatusSign({ status }: Pick<ToolStep, 'status'>) {
  if (status === 'running') return <i className="spinner" role="img" aria-label="进行中" />;
  return status === 'error' ? (
    <WarningCircle className="icon" weight="fill" role="img" aria-label="失败" />
  ) : (
    <CheckCircle className="icon" weight="fill" role="img" aria-label="完成" />
  );
}
