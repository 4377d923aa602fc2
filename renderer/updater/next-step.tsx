import type { UpdaterState } from '#shared/records/updater';
import { BusyButton } from '../controls/busy-button';
import { useUpdaterStore } from '../state/updater-store';

interface NextStepProps {
  state: UpdaterState;
  /** What the button says where the program can do it itself. */
  download: string;
  install: string;
}

/** The button that brings the writer one step nearer to a version that was found. */
export function NextStep({ state, download, install }: NextStepProps) {
  const isSaving = useUpdaterStore((store) => store.savingBeforeInstall);
  const { openDownloadUrl, downloadUpdate, installUpdate } = useUpdaterStore.getState();
  const { label, run } =
    state.trustLevel === 'mirror-unverified'
      ? { label: '前往下载页手动更新', run: openDownloadUrl }
      : state.status === 'downloaded'
        ? { label: install, run: installUpdate }
        : state.supportMode === 'native'
          ? { label: download, run: downloadUpdate }
          : { label: '高速下载新版', run: openDownloadUrl };
  return (
    <BusyButton className="button is-small is-primary" busy={isSaving} onClick={() => void run()}>
      {isSaving ? '正在保存草稿…' : label}
    </BusyButton>
  );
}
