import './rows.css';
import { useEffect, useState } from 'react';
import { Books } from '#icon/Books';
import { BusyButton } from '../controls/busy-button';
import { SwitchToggle } from '../controls/fields/switches';
import { ThemeChoices } from '../controls/fields/theme-choices';
import { GroupHead } from '../controls/group-head';
import { PathToken } from '../controls/path-token';
import { api } from '../state/bridge';
import { flashStatus } from '../state/overlay-store';
import { useSettingsStore } from '../state/settings-store';
import { useWorkspaceStore } from '../state/workspace-store';

/** The look of all windows, the folder of the writer's books, and what happens by itself. */
export function AppearanceGeneralTab() {
  const autoSave = useSettingsStore(({ settings }) => settings?.autoSaveEnabled !== false);
  const autoCheck = useSettingsStore(({ settings }) => settings?.autoCheckUpdates !== false);
  const { setAutoSaveEnabled, setAutoCheckUpdates } = useSettingsStore.getState();
  return (
    <div className="settings-page">
      <Themes />
      <PrimaryVault />
      <section>
        <GroupHead
          title="通用保存与启动偏好"
          note="控制原稿自动保存行为与启动更新检查策略，与编辑器及关于页面实时同步。"
        />
        <SwitchToggle
          label="停笔自动保存原稿"
          description="默认开启，停笔片刻后自动将修改写入原稿；关闭后仅通过手动保存。"
          checked={autoSave}
          onChange={(on) => void setAutoSaveEnabled(on)}
        />
        <SwitchToggle
          label="启动时自动检查更新"
          description="打开应用后静默检测新版本，发现新版本时仅温和提示，绝不打断写作或自动重启。"
          checked={autoCheck}
          onChange={(on) => void setAutoCheckUpdates(on)}
        />
      </section>
    </div>
  );
}

function Themes() {
  return (
    <section>
      <GroupHead
        title="软件主题色卡"
        note="即时切换全软件界面、稿纸配色与自定义标题栏色调，并与顶栏主题菜单实时同步。"
      />
      <ThemeChoices label="软件主题色卡" className="is-wide" />
    </section>
  );
}

function PrimaryVault() {
  const catalog = useWorkspaceStore((state) => state.bookshelfCatalog);
  const savedPath = useSettingsStore(({ settings }) => settings?.primaryVaultPath);
  const [isPicking, setPicking] = useState(false);
  const path = catalog?.primaryVaultPath ?? savedPath;

  useEffect(() => {
    const { bookshelfCatalog, bookshelfLoading, loadBookshelfCatalog } = useWorkspaceStore.getState();
    if (!bookshelfCatalog && !bookshelfLoading) void loadBookshelfCatalog();
  }, []);

  async function handleChangePrimaryVault(): Promise<void> {
    if (isPicking) return;
    setPicking(true);
    useSettingsStore.getState().clearError();
    try {
      const answer = await api.bookshelf.setPrimaryVault();
      if (!answer.ok) return useSettingsStore.setState({ errorMessage: answer.error });
      const { canceled, catalog } = answer.data;
      if (canceled) return;
      useWorkspaceStore.getState().applyBookshelfCatalog(catalog);
      const settings = await api.settings.getApp();
      if (settings.ok) useSettingsStore.setState({ settings: settings.data });
      const name = catalog.primaryVaultName;
      flashStatus(name ? `已切换主书库：${name}` : '已更新主书库目录');
    } finally {
      setPicking(false);
    }
  }

  return (
    <section>
      <GroupHead
        title="主书库目录管理"
        note="书架主页会聚合扫描主书库下全部作品文件夹，新建作品也默认存放在此目录内。"
      />
      <div className="option-row">
        <Books className="icon" />
        {path ? (
          <>
            {catalog?.primaryVaultName && <b>{catalog.primaryVaultName}</b>}
            <PathToken mono className="cut" title={path}>
              {path}
            </PathToken>
          </>
        ) : (
          <span>
            <Unbound path={catalog?.defaultVaultPath} name={catalog?.defaultVaultName} />
          </span>
        )}
        <BusyButton
          className="button is-small is-aside"
          busy={isPicking}
          onClick={() => void handleChangePrimaryVault()}
        >
          {path ? '更换主书库目录' : '选择主书库目录'}
        </BusyButton>
      </div>
    </section>
  );
}

function Unbound({ path, name }: { path?: string | null; name?: string | null }) {
  if (!path) return '尚未绑定主书库目录';
  return (
    <>
      尚未绑定主书库；新建作品时将自动初始化默认书库{name && `「${name}」`}（<PathToken mono>{path}</PathToken>）
    </>
  );
}
