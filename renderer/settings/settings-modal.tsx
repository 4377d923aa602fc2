/*
 * Draws the settings dialog: a row of tabs, an error banner and the page of the chosen tab. The
 * table `TABS` drives both the buttons and the page, and its order is the order on screen. The
 * settings store holds the active tab and the error, so code elsewhere can choose a tab or report
 * a failure without reaching into the dialog. A click on a tab writes to the store, which renders
 * the dialog again with another page.
 */
import './settings.css';
import './entries.css';
import './form.css';
import type { Icon } from '@phosphor-icons/react';
import type { FC } from 'react';
import { Books } from '#icon/Books';
import { Cpu } from '#icon/Cpu';
import { GearSix } from '#icon/GearSix';
import { Info } from '#icon/Info';
import { Palette } from '#icon/Palette';
import { Plugs } from '#icon/Plugs';
import { PuzzlePiece } from '#icon/PuzzlePiece';
import { TextAa } from '#icon/TextAa';
import { WarningCircle } from '#icon/WarningCircle';
import { X } from '#icon/X';
import { moveThrough } from '../controls/arrow-keys';
import { ModalShell } from '../controls/dialogs/modal-shell';
import { IconButton } from '../controls/icon-button';
import { load } from '../controls/load';
import { type SettingsTab, useSettingsStore } from '../state/settings-store';
import { useUpdaterStore } from '../state/updater-store';
import { ApiConnectionsTab } from './connections/connections-tab';

/** Most that opens the dialog wants the connections, so they come with it. Other tabs load when first shown. */
const TABS: readonly { id: SettingsTab; label: string; icon: Icon; Page: FC }[] = [
  {
    id: 'appearance',
    label: '外观与通用',
    icon: Palette,
    Page: load(async () => (await import('./appearance-tab')).AppearanceGeneralTab),
  },
  { id: 'providers', label: 'API 接口', icon: Plugs, Page: ApiConnectionsTab },
  {
    id: 'harnesses',
    label: 'AI 引擎',
    icon: Cpu,
    Page: load(async () => (await import('./engines/engines-tab')).HarnessSettingsTab),
  },
  {
    id: 'skills',
    label: '模式与技能',
    icon: PuzzlePiece,
    Page: load(async () => (await import('./skills/skills-tab')).SkillsManagerTab),
  },
  {
    id: 'editor',
    label: '编辑器',
    icon: TextAa,
    Page: load(async () => (await import('./editor-tab')).EditorExpansionTab),
  },
  {
    id: 'reference',
    label: '知识库',
    icon: Books,
    Page: load(async () => (await import('./knowledge/knowledge-tab')).ReferenceShelfTab),
  },
  {
    id: 'about',
    label: '关于与更新',
    icon: Info,
    Page: load(async () => (await import('../updater/about-tab')).AboutUpdateTab),
  },
];

/** The settings dialog. Only the chosen tab exists; what was typed in another is gone. */
export function SettingsModal() {
  // Each value has its own selector, so a change elsewhere in the store does not render the dialog
  // again.
  const activeTab = useSettingsStore((state) => state.activeTab);
  // This is one message for the whole dialog. It stands above the page, so pages such as the
  // skills tab can report through it.
  const errorMessage = useSettingsStore((state) => state.errorMessage);
  // The dot on the about tab covers an update that is found and one that is already downloaded.
  // The updater may have no state yet, hence the optional access.
  const hasUpdate = useUpdaterStore(({ state }) => state?.status === 'available' || state?.status === 'downloaded');
  // Actions are read once without subscribing, since only the values above need to cause a render.
  const { closeModal, setActiveTab, clearError } = useSettingsStore.getState();
  // An id that is not in the table gives no page, and the panel then stays empty instead of
  // throwing.
  const Page = TABS.find(({ id }) => id === activeTab)?.Page;

  // Only the active tab has `tabIndex` 0, so the Tab key stops once at the row, and `moveThrough`
  // handles the keys pressed within it. `data-autofocus` becomes undefined on the other tabs
  // because React would otherwise write the attribute out as "false", and a selector for its mere
  // presence would match them all.
  return (
    <ModalShell
      open
      title="创作设置中心"
      icon={<GearSix className="icon" />}
      size="lg"
      bodyClassName="settings"
      onClose={closeModal}
    >
      <div className="settings-tabs" role="tablist" onKeyDown={(event) => moveThrough('[role=tab]', event)}>
        {TABS.map(({ id, label, icon: TabIcon }) => (
          <button
            key={id}
            type="button"
            role="tab"
            className="tab"
            aria-selected={id === activeTab}
            tabIndex={id === activeTab ? 0 : -1}
            data-autofocus={id === activeTab || undefined}
            onClick={() => setActiveTab(id)}
          >
            <TabIcon className="icon" />
            {label}
            {id === 'about' && hasUpdate && <i className="dot" role="img" aria-label="有可用更新" />}
          </button>
        ))}
      </div>
      {errorMessage && (
        <p className="banner is-error" role="alert">
          <WarningCircle className="icon" />
          <span>{errorMessage}</span>
          <IconButton icon={X} title="关闭错误提示" onClick={clearError} />
        </p>
      )}
      {/* With the key each page begins at its top. */}
      <div key={activeTab} className="settings-body" role="tabpanel">
        {Page && <Page />}
      </div>
    </ModalShell>
  );
}
