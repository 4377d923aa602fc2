/*
 * Lists the imported reference works and the attached external library, and lets the writer
 * import, remove, attach and detach them. `useOverview` holds the fetched overview together with
 * the status and error messages, and every action here goes through that one `shelf`. An action
 * first clears the old messages, then sends its request through `shelf.ask`, and treats an empty
 * answer as nothing to show. Deleting and detaching get a fresh overview back and show it
 * directly. An import has a module-wide flag instead, whose fall makes the mounted section load
 * the list again.
 */
import { useEffect, useEffectEvent } from 'react';
import { create } from 'zustand';
import { Trash } from '#icon/Trash';
import { TrayArrowDown } from '#icon/TrayArrowDown';
import { X } from '#icon/X';
import type { ReferenceWork } from '#shared/records/reference';
import { DropZoneBox } from '../../controls/drop-zone';
import { GroupHead } from '../../controls/group-head';
import { IconButton } from '../../controls/icon-button';
import { api } from '../../state/bridge';
import { useOverview } from './overview';
import { Facts, ListHead, localTime, Messages, Place } from './source-parts';

/** An import goes on when the settings are closed. */
const useImport = create(() => ({ isRunning: false }));

/** Works that the writer studies. The assistant and its command /search find passages in them, for every book. */
export function WorksSection() {
  // The first argument is null because these works serve every book, so there is no book to ask
  // for.
  const shelf = useOverview(null, () => api.reference.listOverview());
  const { isRunning: isImporting } = useImport();
  // An effect event sees the `shelf` of the latest render, so the subscription below can be made
  // once and still call a current `load`.
  const importEnded = useEffectEvent(() => void shelf.load());
  // `subscribe` returns its own unsubscribe function, which the effect hands back as its cleanup.
  // The start of an import is ignored and only its end loads the list. A section that was closed
  // and opened again during an import therefore still picks up the new works.
  useEffect(() => useImport.subscribe(({ isRunning }) => !isRunning && importEnded()), []);
  // Before the first overview arrives the list is empty and the external fields are undefined, so
  // no row is drawn.
  const { works = [], externalDbPath, externalWorksCount, externalDbError } = shelf.overview ?? {};
  // Only local works get rows and are counted in the heading. The external library has a single
  // row with its own count.
  const imported = works.filter(({ source }) => source === 'local');

  /** Works that were imported before one that cannot be read stay on the shelf. */
  async function importWorks(answers: () => Promise<ReferenceWork[]>): Promise<void> {
    // Messages are cleared before the request, as `answers` may leave an error that has to stay
    // visible afterwards.
    shelf.clearMessages();
    useImport.setState({ isRunning: true });
    const added = await answers();
    // This wakes the subscription above, which loads the list, so no reload is needed here.
    useImport.setState({ isRunning: false });
    // With 甲 and 乙 added the status names 《甲》《乙》. When nothing was added there is no success
    // message.
    if (added.length > 0) shelf.setStatus(`已导入参考书${added.map(({ title }) => `《${title}》`).join('')}。`);
  }
  // No answer from the dialog becomes an empty list, which `importWorks` passes over without a
  // status.
  const handlePick = () => importWorks(async () => (await shelf.ask(api.reference.importDialog()))?.imported ?? []);
  const handleDrop = (paths: string[]) =>
    importWorks(async () => {
      const added: ReferenceWork[] = [];
      // The files are imported one after another. If the second of three gives no work, the loop
      // still goes on, and the first and third are returned.
      for (const path of paths) {
        const work = await shelf.ask(api.reference.importFile(path));
        if (work) added.push(work);
      }
      return added;
    });

  async function handleDelete({ workId, title }: ReferenceWork): Promise<void> {
    shelf.clearMessages();
    const overview = await shelf.ask(api.reference.deleteWork(workId));
    // Without an answer the rows stay as they are, and no removal is reported.
    if (!overview) return;
    shelf.show(overview);
    shelf.setStatus(`已移除参考书《${title}》，原文件未受影响。`);
  }

  async function handleAttach(): Promise<void> {
    shelf.clearMessages();
    const answer = await shelf.ask(api.reference.pickExternalDb());
    // When the picker gives no answer, the list is fetched again so that the rows show the present
    // state.
    if (answer) shelf.show(answer.overview);
    else await shelf.load();
  }
  async function handleDetach(): Promise<void> {
    shelf.clearMessages();
    const overview = await shelf.ask(api.reference.setExternalDb(null));
    if (overview) shelf.show(overview);
  }

  return (
    <section className="is-ruled" aria-label="参考书">
      <GroupHead
        title="参考书"
        note="导入整部作品供拆书参考：助手按段落检索，也可在对话中用 /search 查找。绝不改动原文件。"
      >
        <button type="button" className="button is-small" onClick={() => void handleAttach()}>
          挂载外部参考库
        </button>
      </GroupHead>
      <Messages of={shelf} />
      <ListHead title="已导入参考书" count={imported.length} of={shelf} />
      <DropZoneBox
        ariaLabel="拖入或点击导入参考书"
        disabled={isImporting}
        onClick={handlePick}
        onDropPaths={handleDrop}
        onMissingPaths={() => shelf.setError('未读取到本地文件路径，请点击此处选择。')}
      >
        {isImporting ? <i className="spinner" /> : <TrayArrowDown className="icon" />}
        {isImporting ? '正在导入…' : '将 .txt / .epub / .md 参考书拖放到此处，或点击导入'}
      </DropZoneBox>
      {(imported.length > 0 || externalDbPath) && (
        <ul className="entries">
          {externalDbPath && (
            <li className="entry">
              <div className="entry-name">
                <b>外部参考库</b>
                <span className="tag is-plain">{externalWorksCount} 部</span>
              </div>
              <div className="entry-tools">
                <IconButton icon={X} title="卸下外部参考库" onClick={() => void handleDetach()} />
              </div>
              <div className="is-whole">
                <Place path={externalDbPath} />
                <Facts facts={['只读，退出程序后自动卸下']} error={externalDbError} />
              </div>
            </li>
          )}
          {imported.map((work) => (
            <li key={work.workId} className="entry">
              <div className="entry-name">
                <b className="cut" title={work.title}>
                  {work.title}
                </b>
                <span className="tag is-plain">
                  {work.chapterCount} 章 · {work.paragraphCount} 段
                </span>
              </div>
              <div className="entry-tools">
                <IconButton icon={Trash} title="移除参考书" onClick={() => void handleDelete(work)} />
              </div>
              <Facts facts={[work.author, `导入于 ${localTime(work.createdAt)}`]} />
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
