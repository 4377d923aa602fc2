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

const skill = { id: '写雨', name: '写雨', description: '', path: '/写雨', files: [], enabledGlobally: true };

test('shows what the assistant’s book has chosen, whoever opened the dialog', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  new HeldBridge({
    'skills:list': (bookKey) => {
      const enabledForBook = bookKey === '/潮' ? false : null;
      const listed: SkillSummary = { ...skill, enabledForBook, effectiveEnabled: enabledForBook ?? true };
      return { skillsDir: '/', skills: [listed] };
    },
  });
  useAssistantStore.setState({ runtime: { bookKey: '/潮', bookTitle: '潮' } as BookRuntimeState });
  void useSettingsStore.getState().openModal('skills');
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<SkillsManagerTab />));
  await vi.waitFor(() => expect(document.querySelector('[role=combobox]')?.textContent).toBe('本书禁用'));
  await act(async () => root.unmount());
});
