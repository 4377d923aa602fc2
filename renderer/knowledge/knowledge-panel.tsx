/*
 * Joins the shelf's state with the actions that change it. `useShelf` holds the tree, the query,
 * the filter and the hits for the open book, and this panel derives the active mounts, the folder
 * choices and the cards from them on each render. Syncing, mounting, the picker and the closing of
 * the settings all end in loading the shelf again, so that the view follows what is stored.
 * Outcomes are told through the status line, where trouble with a folder takes the place of the
 * message of success.
 */
import './knowledge-panel.css';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { GearSix } from '#icon/GearSix';
import { Stack } from '#icon/Stack';
import type { KbMountStatus, KbTree } from '#shared/records/knowledge';
import { BookKbMountPopover } from '../books/shelf/book-kb-mounts';
import { BusyButton } from '../controls/busy-button';
import { useCopied } from '../controls/clipboard';
import { DropZoneBox } from '../controls/drop-zone';
import { FlatSelect } from '../controls/fields/flat-select';
import { SearchField } from '../controls/fields/search-field';
import { IconButton } from '../controls/icon-button';
import { beside } from '../controls/menus/places';
import { api } from '../state/bridge';
import { flashStatus, useOverlayStore } from '../state/overlay-store';
import { useSettingsStore } from '../state/settings-store';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { SidebarKbCardList } from './card-list';
import { flashCopied, quoteToAssistant } from './excerpt';
import { buildKbListItems, DOC_KIND_OPTIONS, type KbListItem, resolveKbExcerptText } from './list-items';
import { type ShelfFilter, useShelf } from './shelf';
import { syncTrouble } from './sync-trouble';

/** The folders that the writer keeps beside the book: to look something up, to read it, and to quote it. */
export function SidebarKnowledgePanel() {
  const book = useWorkspaceStore(activeBook);
  // Null without an open book. It goes into the calls below as it is, and a folder mounted
  // meanwhile is not enabled for any book.
  const bookKey = book?.bookRoot ?? null;
  const shelf = useShelf(bookKey);
  const { tree, query, filter, setFilter } = shelf;
  const { copiedId, copy } = useCopied();
  // Set by the button as well as by the progress events, so a sync that was started elsewhere also
  // turns the icon.
  const [syncing, setSyncing] = useState(false);
  /** The book for which the picker was opened. It closes with another book. */
  const [pickerBook, setPickerBook] = useState<{ key: string | null } | null>(null);
  // Serves as the anchor of the popover and takes the focus when the picker is opened from the
  // empty list.
  const pickerButton = useRef<HTMLButtonElement>(null);
  // The key sits in an object to tell a closed picker from one opened without a book. Closed, the
  // left side is undefined, which never equals `bookKey`, while `{ key: null }` equals a null
  // `bookKey`. After a change from one book to another the keys differ, and the picker is closed
  // without an effect.
  const isPicking = pickerBook?.key === bookKey;

  // `effectiveEnabled` decides whether a mount counts as in use here. The others still count for
  // the pool, which the empty list offers to choose from.
  const activeMounts = tree?.mounts.filter((mount) => mount.effectiveEnabled) ?? [];
  const folders = folderOptions(tree, filter);

  // An effect event sees the shelf of the latest render, although the subscription below is made
  // only once. A plain closure would go on reloading for the book of the first render.
  const progressed = useEffectEvent((phase: string) => {
    const isOver = phase === 'done' || phase === 'error';
    // Each phase apart from the two final ones counts as busy, so an error ends the spinner just
    // as success does.
    setSyncing(!isOver);
    // A folder that was just added is in use before its documents have been read.
    if (isOver || phase === 'scanning') void shelf.reload();
  });
  // The effect returns what the subscription gives back, and React calls that when the panel goes
  // away.
  useEffect(() => api.onKbSyncProgress(({ phase }) => progressed(phase)), []);

  // In the settings, folders may have been switched off for this book or removed.
  const settingsClosed = useEffectEvent(() => void shelf.reload());
  // Acts only on the step from open to closed. Other changes in the settings store, and the
  // opening itself, load nothing.
  useEffect(
    () => useSettingsStore.subscribe(({ modalOpen }, before) => before.modalOpen && !modalOpen && settingsClosed()),
    [],
  );

  async function handleSyncAll(): Promise<void> {
    setSyncing(true);
    const answer = await api.kb.syncAll(bookKey);
    // Comes before the answer is looked at, so that a refused sync does not leave the button busy.
    setSyncing(false);
    if (!answer.ok) return flashStatus(`同步失败：${answer.error}`);
    // The list is brought up to date first, so the message about the result does not appear over
    // old entries.
    await shelf.reload();
    // Folders that the book doesn't use, such as one on a drive that is not plugged in, are no trouble here.
    const trouble = syncTrouble(answer.data.mounts.filter((mount) => mount.effectiveEnabled));
    flashStatus(trouble || `参考书架同步完成（共 ${answer.data.totalDocs} 份资料）`);
  }

  /** Mounts the folder, or the one that the writer picks. Nothing when it was refused or has failed. */
  async function mount(rootPath?: string): Promise<KbMountStatus | undefined> {
    // A new folder is enabled for the open book alone and not by default for others. Without a
    // book it only joins the pool.
    const enableForBook = bookKey !== null;
    const answer = await api.kb.pickAndAddMount({ bookKey, enabledByDefault: false, enableForBook, rootPath });
    // The failure is reported here, so both callers can simply stop when they get nothing back.
    if (!answer.ok) flashStatus(`挂载参考书架失败：${answer.error}`);
    return answer.ok ? answer.data.mount : undefined;
  }

  async function handlePickMount(): Promise<void> {
    const mounted = await mount();
    if (!mounted) return;
    await shelf.loadTree();
    // The folder can be mounted and still have trouble with its documents. That is then told
    // instead of the success.
    flashStatus(syncTrouble([mounted]) || `已挂载参考书架「${mounted.name}」`);
  }

  async function handleDropFolderMount(paths: readonly string[]): Promise<void> {
    // Collects only what was really mounted. Of three dropped folders with one refused, two
    // remain, and the message speaks of two.
    const mounts: KbMountStatus[] = [];
    // One after another, because each asks the writer.
    for (const path of paths) {
      const mounted = await mount(path);
      if (mounted) mounts.push(mounted);
    }
    // With no folder mounted the tree is unchanged, and a failure has already been reported by
    // `mount`.
    if (mounts.length === 0) return;
    await shelf.loadTree();
    const done =
      mounts.length === 1 ? `已挂载参考书架「${mounts[0]!.name}」` : `已挂载 ${mounts.length} 个参考书架目录`;
    // One message covers the whole drop. Trouble in any of the mounted folders comes before the
    // count.
    flashStatus(syncTrouble(mounts) || done);
  }

  async function handleCopyItem(item: KbListItem): Promise<void> {
    const { text } = await resolveKbExcerptText(item, bookKey);
    // The origin goes above the text, so that it stays with the excerpt wherever it is pasted.
    const source = `【来源：${item.mountName} / ${item.relPath} · ${item.title}】`;
    // Copying under the id of the item lets `copiedId` mark the button of this card and no other.
    flashCopied(await copy(item.id, `${source}\n${text}`), `已复制《${item.title}》摘录`);
  }

  async function handleQuoteItem(item: KbListItem): Promise<void> {
    // Resolved in the same way as for copying, so both actions on a card work from the same
    // excerpt. Here the origin travels as a separate path instead of a line in the text.
    const excerpt = await resolveKbExcerptText(item, bookKey);
    quoteToAssistant(`参考书架/${item.mountName}/${item.relPath}`, excerpt, `已引用《${item.title}》到创作助手`);
  }

  return (
    <>
      <div className="shelf-bar">
        <span className="cut">
          参考书架 · 已启用 {activeMounts.length} 个目录 · {tree?.totalDocs ?? 0} 份
        </span>
        <BusyButton
          className="tool"
          title="立即同步参考书架"
          aria-label="立即同步参考书架"
          busy={syncing}
          icon={ArrowsClockwise}
          onClick={() => void handleSyncAll()}
        />
        <IconButton
          icon={GearSix}
          title="知识库与参考书架管理"
          onClick={() => void useSettingsStore.getState().openModal('reference', bookKey)}
        />
      </div>
      <div className="shelf-filters">
        <button
          ref={pickerButton}
          type="button"
          className="button shelf-picker"
          title="从全局资源池勾选本书启用的参考书架与外部知识库"
          aria-haspopup="dialog"
          aria-pressed={isPicking}
          aria-expanded={isPicking}
          onClick={() => setPickerBook(isPicking ? null : { key: bookKey })}
        >
          <Stack className="icon" />
          选择本书资料库
          <span className="badge">{activeMounts.length}</span>
        </button>
        <BookKbMountPopover
          open={isPicking}
          place={beside({ gap: 6, isRight: true })}
          bookKey={bookKey}
          bookTitle={book?.title ?? null}
          anchorEl={pickerButton.current}
          onClose={() => setPickerBook(null)}
          onChanged={() => void shelf.reload()}
        />
        <SearchField
          value={query}
          placeholder="繁简搜索参考书、技巧卡或设定资料…"
          aria-label="搜索参考书架"
          clearLabel="清空参考书架检索"
          onChange={shelf.setQuery}
          onKeyDown={({ key }) => key === 'Enter' && void shelf.runSearch()}
        />
        <div className="shelf-selects quiet-selects">
          {activeMounts.length > 0 && (
            <>
              <FlatSelect
                compact
                ariaLabel="按参考书架目录筛选"
                value={filter.mountId}
                options={[
                  { value: '', label: `全部启用书架 (${activeMounts.length})` },
                  ...activeMounts.map(({ id, name, docCount }) => ({ value: id, label: `${name} (${docCount})` })),
                ]}
                onChange={(mountId) => setFilter({ ...filter, mountId, folderPrefix: '' })}
              />
              <FlatSelect
                compact
                ariaLabel="按文档类型筛选"
                value={filter.docKind}
                options={DOC_KIND_OPTIONS}
                onChange={(docKind) => setFilter({ ...filter, docKind: docKind as ShelfFilter['docKind'] })}
              />
            </>
          )}
          {folders.length > 0 && (
            <FlatSelect
              compact
              ariaLabel="按子文件夹筛选"
              value={filter.folderPrefix}
              options={[{ value: '', label: '全部子目录' }, ...folders]}
              onChange={(folderPrefix) => setFilter({ ...filter, folderPrefix })}
            />
          )}
        </div>
      </div>
      <DropZoneBox
        className="sources"
        ariaLabel="参考书架资料区，支持拖入本地参考书或资料文件夹挂载"
        onDropPaths={handleDropFolderMount}
        onMissingPaths={() => flashStatus('未读取到拖入目录路径，请点击「挂载本地参考书/资料文件夹」')}
      >
        <SidebarKbCardList
          activeMountCount={activeMounts.length}
          totalPoolMountCount={tree?.mounts.length ?? 0}
          loading={shelf.loading || syncing}
          query={query}
          searchMessage={shelf.searchMessage}
          items={buildKbListItems(query, shelf.hits, tree?.docs ?? [])}
          copiedId={copiedId}
          onPickMount={() => void handlePickMount()}
          onOpenMountPool={() => {
            // From there the Tab key goes into the picker.
            pickerButton.current?.focus();
            // Opens without toggling, unlike the button above: a click in the empty list never
            // closes the picker.
            setPickerBook({ key: bookKey });
          }}
          onOpenReader={(kbReaderTarget) => useOverlayStore.setState({ kbReaderTarget })}
          onCopyItem={(item) => void handleCopyItem(item)}
          onQuoteItem={(item) => void handleQuoteItem(item)}
        />
      </DropZoneBox>
    </>
  );
}

/** The folders with documents, each once: a filter applies to all mounts that have a folder of that path. */
function folderOptions(tree: KbTree | null, { mountId, folderPrefix }: ShelfFilter) {
  // The chosen one stays in the list when nothing is left in it, so that it can be given up.
  const counts = new Map<string, number>(folderPrefix ? [[folderPrefix, 0]] : []);
  for (const folder of tree?.folders ?? []) {
    // An empty path is left out because the empty value already stands for all subfolders in the
    // select. Without a chosen mount the folders of every mount in the tree are counted.
    if (folder.folderPath === '' || (mountId && folder.mountId !== mountId)) continue;
    // Equal paths are added up: "notes" with 3 documents in one mount and 5 in another gives
    // "notes (8)", and with the first mount chosen "notes (3)". The chosen folder starts at 0, so
    // its own documents are not counted twice.
    counts.set(folder.folderPath, (counts.get(folder.folderPath) ?? 0) + folder.docCount);
  }
  // A map keeps the order of insertion, so the chosen folder comes first and the rest follow in
  // the order of the tree.
  return [...counts].map(([value, docCount]) => ({ value, label: `${value} (${docCount})` }));
}
