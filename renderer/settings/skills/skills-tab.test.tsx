// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { BookRuntimeState } from '#shared/records/assistant';
import type { SkillSummary } from '#shared/records/skills';
import { HeldBridge } from '../../../tests/held-bridge';
import { useAssistantStore } from '../../state/assistant-store';
import { useSettingsStore } from '../../state/settings-store';
import { SkillsManagerTab } from './skills-tab';

/**
 * The shared base of both tests. The bridge answer in the first test adds the fields that depend
 * on the book.
 */
const skill = { id: '写雨', name: '写雨', description: '', path: '/写雨', files: [], enabledGlobally: true };

test('shows what the assistant’s book has chosen, whoever opened the dialog', async () => {
  // React looks for this global to know that updates are wrapped in `act`, and warns without it.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  new HeldBridge({
    'skills:list': (bookKey) => {
      // Only a request that names /潮 gets false; any other gets null. The label 本书禁用 therefore
      // proves that the list was asked for with the assistant's book.
      const enabledForBook = bookKey === '/潮' ? false : null;
      const listed: SkillSummary = { ...skill, enabledForBook, effectiveEnabled: enabledForBook ?? true };
      return { skillsDir: '/', skills: [listed] };
    },
  });
  useAssistantStore.setState({ runtime: { bookKey: '/潮', bookTitle: '潮' } as BookRuntimeState });
  // Opened without a book, so the tab itself has to ask again with the right key.
  void useSettingsStore.getState().openModal('skills');
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<SkillsManagerTab />));
  await vi.waitFor(() => expect(document.querySelector('[role=combobox]')?.textContent).toBe('本书禁用'));
  // Unmounting ends the component's subscriptions, as the stores are shared with the next test.
  await act(async () => root.unmount());
});

test('a refused skill is told of until another comes in, dropped or chosen', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const overview = { skillsDir: '/', skills: [] };
  new HeldBridge({
    'skills:list': () => overview,
    'skills:importPath': () => {
      // The text thrown here is what the user should see, and the assertion below compares it
      // unchanged, without a file name, since only one path is dropped.
      throw new Error('未找到 SKILL.md');
    },
    'skills:importFolder': () => ({ imported: skill, overview }) as never,
  });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<SkillsManagerTab />));
  const told = () => useSettingsStore.getState().errorMessage;
  const dataTransfer = { types: ['Files'], files: [{ path: '/写雪' }] };
  // A plain event with `dataTransfer` attached is enough for the drop zone, and it has to bubble
  // to reach React's listener at the root.
  const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer });
  await act(async () => document.querySelector('.drop-zone')!.dispatchEvent(drop));
  await vi.waitFor(() => expect(told()).toBe('未找到 SKILL.md'));
  // The import goes through the store and not through the drop zone, which shows that the error is
  // cleared whichever way the next request is made.
  await act(async () => useSettingsStore.getState().importSkillFolder());
  expect(told()).toBeNull();
  await act(async () => root.unmount());
});
