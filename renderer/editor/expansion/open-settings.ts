import { type SettingsTab, useSettingsStore } from '../../state/settings-store';
import type { EditorPane } from '../feature-plugin';

/** Only the main window has the settings. */
export function openSettings({ isStandalone, notify }: EditorPane, tab: SettingsTab): void {
  if (isStandalone) notify('请在主窗口打开创作设置中心。');
  else void useSettingsStore.getState().openModal(tab);
}
