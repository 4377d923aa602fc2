/*
 * Lists the mounted folders and lets the writer add, synchronise, scope and remove them. Requests
 * go through `shelf`, which holds the overview and the one error and one status text that all rows
 * share. Beside it, `useSyncProgress` collects the pushed progress events by mount id and reads
 * the overview again when a folder is finished or an unlisted one begins. A row combines both: the
 * mount tells what is stored, the event how far the reading has come.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { Books } from '#icon/Books';
import { FolderPlus } from '#icon/FolderPlus';
import { Trash } from '#icon/Trash';
import { TrayArrowDown } from '#icon/TrayArrowDown';
import type { KbMountStatus, KbOverview, KbSyncProgress } from '#shared/records/knowledge';
import { BusyButton } from '../../controls/busy-button';
import { DropZoneBox } from '../../controls/drop-zone';
import { GroupHead } from '../../controls/group-head';
import { ProgressBar } from '../../controls/progress-bar';
import { syncTrouble } from '../../knowledge/sync-trouble';
import { api } from '../../state/bridge';
import { type Overview, useOverview } from './overview';
import { type Book, Facts, ListHead, localTime, Messages, Place, Scope } from './source-parts';

/** The folders on the writer's disk that can be searched while writing. */
export function MountsSection({ book }: { book: Book | null }) {
  const bookKey = book?.key ?? null;
  const shelf = useOverview(bookKey, api.kb.getOverview);
  const [isSyncing, setSyncing] = useState(false);
  const progress = useSyncProgress(shelf);
  const { overview, setStatus } = shelf;
  const mounts = overview?.mounts ?? [];

  async function handleAddMount(): Promise<void> {
    shelf.clearMessages();
    const mount = await add();
    if (mount) setStatus(`已挂载参考书架目录「${mount.name}」（共索引 ${mount.docCount} 份文档）。`);
  }

  async function handleDropMountPaths(paths: string[]): Promise<void> {
    shelf.clearMessages();
    const added: KbMountStatus[] = [];
    // The folders are added one after another, so the overviews are shown in the order of the
    // requests. A folder that is refused or cancelled gives undefined, and the loop goes on with
    // the next.
    for (const path of paths) {
      const mount = await add(path);
      if (mount) added.push(mount);
    }
    // If none was added there is no status, and what remains is the error of a refusal, if there
    // was one.
    if (added.length === 1) setStatus(`已拖放挂载参考书架目录「${added[0]!.name}」。`);
    if (added.length > 1) setStatus(`已拖放挂载 ${added.length} 个参考书架目录。`);
  }

  /** Without a path the writer is asked for the folder. Undefined when none was added. */
  async function add(rootPath?: string): Promise<KbMountStatus | undefined> {
    // Spreading an undefined or empty path adds nothing, so the request then has no `rootPath` key
    // at all.
    const answer = await shelf.ask(api.kb.pickAndAddMount({ bookKey, ...(rootPath && { rootPath }) }));
    if (!answer) return undefined;
    // A cancelled answer carries an overview as well, so it is shown in either case.
    shelf.show(answer.overview);
    return answer.canceled ? undefined : answer.mount;
  }

  async function handleSyncAll(): Promise<void> {
    shelf.clearMessages();
    setSyncing(true);
    const answer = await shelf.ask(api.kb.syncAll(bookKey));
    // Comes before the check of the answer, so that a refusal also ends the busy state of the
    // button.
    setSyncing(false);
    if (!answer) return;
    shelf.show(answer);
    // An answer that arrived isn't proof that each folder was read: one that failed is still
    // listed, with its `lastError`. Success is reported only if `syncTrouble` finds nothing.
    const trouble = syncTrouble(answer.mounts);
    if (trouble) shelf.setError(trouble);
    else setStatus(`参考书架全部目录增量同步完成（共 ${answer.totalDocs} 份文档）。`);
  }

  const drop = {
    onClick: handleAddMount,
    onDropPaths: handleDropMountPaths,
    onMissingPaths: () => shelf.setError('未读取到本地目录路径，请点击右上角「挂载本地文件夹」选择。'),
  };

  return (
    <section className="is-ruled" aria-label="参考书架">
      <GroupHead
        title="参考书架"
        note="挂载本地参考书、写作技巧或设定资料文件夹，仅建立只读本地速查索引，绝不改动原文件。在每本书的助手栏或参考书架中可随时单独勾选挂载。"
      >
        <BusyButton
          className="button is-small"
          disabled={mounts.length === 0}
          busy={isSyncing}
          icon={ArrowsClockwise}
          onClick={() => void handleSyncAll()}
        >
          {isSyncing ? '同步中…' : '立即同步'}
        </BusyButton>
        <button type="button" className="button is-small is-primary" onClick={() => void handleAddMount()}>
          <FolderPlus className="icon" />
          挂载本地文件夹
        </button>
      </GroupHead>
      <p className="section-note">
        短篇技巧与卡片自动整篇可读，长篇参考书自动分段检索。
        {overview &&
          ` 当前共 ${overview.totalDocs} 份（技巧/卡片 ${overview.totalNotes} · 长篇 ${overview.totalLongWorks}）。`}
      </p>
      <Messages of={shelf} />
      <ListHead title="已挂载参考书架目录" count={mounts.length} of={shelf} />
      {mounts.length > 0 ? (
        <>
          <DropZoneBox {...drop} ariaLabel="拖入文件夹追加挂载到参考书架">
            <TrayArrowDown className="icon" />
            将本地参考书或资料文件夹拖放到此处，或点击追加挂载
          </DropZoneBox>
          <ul className="entries">
            {mounts.map((mount) => (
              <Mount key={mount.id} mount={mount} progress={progress[mount.id]} book={book} shelf={shelf} />
            ))}
          </ul>
        </>
      ) : (
        shelf.isRead && (
          <DropZoneBox {...drop} ariaLabel="拖入或点击挂载本地参考书或资料文件夹" className="state">
            <Books className="icon" />
            <b>尚未启用参考书架</b>
            <p>将本地参考书、拆书技巧或设定资料文件夹拖入此处，或点击选择文件夹挂载到参考书架。</p>
          </DropZoneBox>
        )
      )}
    </section>
  );
}

/**
 * After either of these phases the folder no longer counts as busy.
 */
const isOver = ({ phase }: KbSyncProgress) => phase === 'done' || phase === 'error';

/** The last news of each folder that was read since the section is shown. */
function useSyncProgress({ overview, load }: Overview<KbOverview>): Record<string, KbSyncProgress> {
  // Keyed by mount id, so folders that are read at the same time don't overwrite each other. The
  // final event of a folder stays here until its next sync, which is why rows check `isOver` as
  // well.
  const [progress, setProgress] = useState<Record<string, KbSyncProgress>>({});
  // An effect event sees the `overview` and `load` of the latest render, although the subscription
  // below is made only once. A plain closure would go on comparing with the first list and loading
  // for the first book.
  const take = useEffectEvent((event: KbSyncProgress) => {
    setProgress((others) => ({ ...others, [event.mountId]: event }));
    // A folder that is being added is answered for only when all of it has been read, which may take minutes.
    const isNew = event.phase === 'scanning' && !overview?.mounts.some(({ id }) => id === event.mountId);
    // The list isn't read again for the indexing events in between, which change only the progress
    // bar.
    if (isNew || isOver(event)) void load();
  });
  // What the subscription returns is handed to React as the cleanup of the effect.
  useEffect(() => api.onKbSyncProgress((event) => take(event)), []);
  return progress;
}

interface MountProps {
  mount: KbMountStatus;
  progress?: KbSyncProgress;
  book: Book | null;
  shelf: Overview<KbOverview>;
}

function Mount({ mount, progress, book, shelf }: MountProps) {
  const { id: mountId, name, rootPath, effectiveEnabled, lastSyncedAt } = mount;
  const bookKey = book?.key ?? null;
  // Either source is enough: the overview may already say that the folder is syncing before an
  // event arrives, and an event may come while the overview is still the older one.
  const isSyncing = mount.syncing || (progress !== undefined && !isOver(progress));
  const [isRemoving, setRemoving] = useState(false);

  async function handleSyncMount(): Promise<void> {
    shelf.clearMessages();
    const synced = await shelf.ask(api.kb.syncMount({ mountId, bookKey }));
    if (!synced) return;
    // The answer holds only this one mount, so the totals and the list need a read of their own.
    // Waiting for it means the message appears beside the new data.
    await shelf.load();
    const trouble = syncTrouble([synced]);
    if (trouble) shelf.setError(trouble);
    else shelf.setStatus(`「${synced.name}」同步完成。`);
  }

  async function handleRemoveMount(): Promise<void> {
    // The status text stays until the removal has succeeded and replaces it.
    shelf.setError('');
    setRemoving(true);
    const overview = await shelf.ask(api.kb.removeMount({ mountId, bookKey }));
    setRemoving(false);
    if (!overview) return;
    shelf.show(overview);
    // A sync that was ended by this has answered meanwhile.
    shelf.setError('');
    shelf.setStatus(`已从参考书架移除「${name}」，原文件夹未受影响。`);
  }

  // Each call changes one of the two settings. The key of the other is missing from the request
  // instead of being sent with its old value.
  async function changeScope(change: { enabledByDefault: boolean } | { bookEnabled: boolean | null }): Promise<void> {
    const overview = await shelf.ask(api.kb.updateMountScope({ mountId, bookKey, ...change }));
    if (overview) shelf.show(overview);
  }

  return (
    <li className="entry">
      <div className="entry-name">
        <b className="cut" title={name}>
          {name}
        </b>
        <span className={`sign ${effectiveEnabled ? 'is-success' : ''}`}>
          {effectiveEnabled ? '当前作品生效' : '当前作品未启用'}
        </span>
        <span className="tag is-plain">
          {mount.noteCount} 技巧/卡片 · {mount.longWorkCount} 长篇
        </span>
      </div>
      <div className="entry-tools">
        <BusyButton
          className="tool"
          title="增量同步此文件夹"
          busy={isSyncing}
          icon={ArrowsClockwise}
          onClick={() => void handleSyncMount()}
        >
          {isSyncing ? '同步中' : '立即同步'}
        </BusyButton>
        <BusyButton
          className="tool"
          title="从参考书架移除"
          aria-label="从参考书架移除"
          busy={isRemoving}
          icon={Trash}
          onClick={handleRemoveMount}
        />
      </div>
      <div className="is-whole">
        <Place path={rootPath} />
        <Facts
          facts={[lastSyncedAt ? `上次同步：${localTime(lastSyncedAt)}` : '尚未完成同步']}
          error={mount.lastError}
        />
      </div>
      {isSyncing && progress && <Progress {...progress} />}
      <Scope
        source={mount}
        book={book}
        onDefaultChange={(enabledByDefault) => void changeScope({ enabledByDefault })}
        onBookChange={(bookEnabled) => void changeScope({ bookEnabled })}
      />
    </li>
  );
}

function Progress({ processedFiles, totalFiles, currentFile, message }: KbSyncProgress) {
  // A total of 0 gives 0 percent instead of a division by zero. With 3 of 8 files 37.5 is rounded
  // to 38, and more processed files than the total stop at 100.
  const percent = totalFiles > 0 ? Math.min(100, Math.round((processedFiles / totalFiles) * 100)) : 0;
  // The current file is preferred because it comes with the counts. Without one the event's own
  // message is used, and a fixed text if that is empty or missing.
  const text = currentFile ? `正在索引 (${processedFiles}/${totalFiles})：${currentFile}` : message || '正在同步…';
  return (
    <div className="entry-row">
      <ProgressBar label="索引进度" percent={percent} />
      <span className="cut" title={text}>
        {text}
      </span>
    </div>
  );
}
