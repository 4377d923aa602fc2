// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { BookRuntimeState, PermissionOption, ToolStep } from '#shared/records/assistant';
import type { WorkspaceSnapshot } from '#shared/records/workspace';
import type { DiffLine } from '#shared/text/line-diff';
import { useAssistantStore } from '../../state/assistant-store';
import * as tabs from '../../state/dock-tabs';
import { usePanelStore } from '../../state/panel-store';
import { useWorkspaceStore } from '../../state/workspace-store';
import { FileChangeDiffCard } from './file-change-diff-card';
import { buildInlineDiffRows } from './inline-diff';
import { PermissionPromptCard } from './permission-prompt-card';
import { ThinkingBlock } from './thinking-block';
import { collapseToolSteps } from './tool-steps';

(globalThis as { IS_REACT_ACT_ENVIRONMENT?: boolean }).IS_REACT_ACT_ENVIRONMENT = true;

async function drawn(element: React.ReactNode): Promise<HTMLElement> {
  const place = document.createElement('div');
  await act(async () => createRoot(place).render(element));
  return place;
}

test('each removed line is followed by the one written in its place', () => {
  const lines = (types: string): DiffLine[] =>
    [...types].map((type, at) => ({
      type: type === '-' ? 'del' : type === '+' ? 'add' : 'context',
      text: `第${at}行`,
    }));
  const shown = (types: string) =>
    buildInlineDiffRows(lines(types)).map(({ text, segments }) => `${text[1]}${segments ? '*' : ''}`);
  expect(shown('---++')).toEqual(['0*', '3*', '1*', '4*', '2']);
  expect(shown('++-')).toEqual(['0', '1', '2']);
  expect(shown(' -+ ')).toEqual(['0', '1*', '2*', '3']);
  const { segments } = buildInlineDiffRows([
    { type: 'del', text: '右膝有旧伤。' },
    { type: 'add', text: '右膝有旧伤，从不说。' },
  ])[1]!;
  expect(segments).toEqual([
    { text: '右膝有旧伤', changed: false },
    { text: '，从不说', changed: true },
    { text: '。', changed: false },
  ]);
  // A damaged thread file.
  expect(buildInlineDiffRows([{ type: '?', text: '甲' } as never])).toEqual([{ type: 'context', text: '甲' }]);
});

test('a changed file opens in its own book, also when the writer has gone to another one', async () => {
  const opened = vi.spyOn(tabs, 'openWorkspaceTab').mockResolvedValue();
  const books = ['夜航', '长夜'].map((id) => ({ id }));
  useWorkspaceStore.setState({ snapshot: { mode: 'vault', books } as WorkspaceSnapshot, activeBookId: '长夜' });
  useAssistantStore.setState({ runtime: { bookId: '夜航' } as BookRuntimeState });
  const change = { changeId: 'c', relPath: '正文/1.md', addedLines: 0, removedLines: 0, diffLines: [], undone: false };
  const place = await drawn(<FileChangeDiffCard change={change as never} />);
  place.querySelector<HTMLElement>('.change-path')!.click();
  expect(opened).toHaveBeenCalledExactlyOnceWith('夜航/正文/1.md');

  // The editor refuses these two.
  for (const relPath of ['.quilvane/board.json', '.quilvane/cards.json']) {
    const diffLines = [{ type: 'add', text: '"id": "card-1"' }];
    const written = { ...change, relPath, diffLines, summary: '新建卡片 · 雨' };
    const place = await drawn(<FileChangeDiffCard change={written as never} />);
    expect(place.textContent).toBe('新建卡片 · 雨+0-0撤回');
    place.querySelector<HTMLElement>('.change-path')!.click();
  }
  expect(usePanelStore.getState()).toMatchObject({ bottomDrawerOpen: true, rightRailTab: 'cards' });
  expect(opened).toHaveBeenCalledOnce();
});

const step = (status: ToolStep['status'], more: Partial<ToolStep> = {}): ToolStep => ({
  id: 'same',
  tool: 'book_read',
  label: '读取文件',
  status,
  ...more,
});

test('steps that do the same are one row, but failures stand alone', () => {
  const steps = [step('done', { durationMs: 5 }), step('done', { durationMs: 7 }), step('error'), step('running')];
  const rows = collapseToolSteps([...steps, step('done', { targetPath: '正文/1.md' })]);
  expect(rows.map(({ count, status, durationMs }) => [count, status, durationMs])).toEqual([
    [2, 'done', 12],
    [1, 'error', undefined],
    [1, 'running', undefined],
    [1, 'done', undefined],
  ]);
  expect(new Set(rows.map(({ id }) => id)).size).toBe(4);
});

test('one line sums up what the assistant does and has done', async () => {
  const three = [step('done'), step('done'), step('error')];
  for (const [props, summary, canUnfold] of [
    [{ streaming: true }, '正在思考与处理…', false],
    [{ streaming: true, activity: ' 正在连接 ' }, '正在连接', false],
    [{ streaming: true, thought: '嗯' }, '正在思考…', true],
    [{ streaming: true, steps: [step('running')], activity: '别的' }, '正在读取文件…', true],
    [{ streaming: true, steps: [...three, step('running')] }, '正在读取文件…（第 4 步）', true],
    [{ streaming: true, steps: [step('done')], activity: '读取文件' }, '正在思考与处理…', true],
    [{ thought: '嗯', steps: three }, '已思考 · 执行 3 步（1 异常）', true],
    [{ steps: [step('done')] }, '执行 1 步', true],
    [{ thought: ' ' }, '', false],
  ] as const) {
    const place = await drawn(<ThinkingBlock {...props} />);
    expect(place.textContent).toBe(summary);
    expect(place.querySelector('button') !== null).toBe(canUnfold);
  }
});

test('a question of an agent has a button for each answer', async () => {
  const respond = vi.fn();
  const options = ['林海', '阿舟'].map((name) => ({ optionId: `id of ${name}`, name, kind: 'allow_once' }));
  const prompt = { id: 'p', title: '提问', inputPreview: '主角叫什么？', options };
  const place = await drawn(<PermissionPromptCard prompt={prompt} onRespond={respond} />);
  const buttons = [...place.querySelectorAll('button')];
  expect(buttons.map((button) => button.textContent)).toEqual(['林海', '阿舟', '拒绝']);
  buttons[1]!.click();
  expect(respond.mock.calls).toEqual([['p', 'id of 阿舟']]);
});

test('a permission is answered with the option that is closest to “this once”', async () => {
  const option = (kind: string): PermissionOption => ({ optionId: `id of ${kind}`, name: kind, kind });
  for (const [kinds, allowed, refused] of [
    [['allow_always', 'allow_once', 'reject_always', 'reject_once'], 'id of allow_once', 'id of reject_once'],
    [['allow_always', 'reject_always'], 'id of allow_always', 'id of reject_always'],
    [['reject_once'], 'id of reject_once', 'id of reject_once'],
    [[], undefined, ''],
  ] as const) {
    const respond = vi.fn();
    const prompt = { id: 'p', title: '写入文件', options: kinds.map(option) };
    const place = await drawn(<PermissionPromptCard prompt={prompt} onRespond={respond} />);
    const buttons = [...place.querySelectorAll('button')];
    expect(buttons.map((button) => button.textContent)).toEqual(allowed ? ['允许一次', '拒绝'] : ['拒绝']);
    for (const button of buttons) button.click();
    expect(respond.mock.calls).toEqual([...(allowed ? [['p', allowed]] : []), ['p', refused]]);
    expect(place.textContent?.includes('长期许可')).toBe(allowed === 'id of allow_always');
  }
});
