/*
 * Renders the section in which local folders, database files and external services are connected
 * as knowledge sources. One form at a time feeds `add`, which sends the connector to the back end,
 * shows the overview that comes back and goes straight on to `runOnboard`, whose answer carries
 * the guide text handed to `guides`. The list and the messages live in `pool`, which the guides
 * also report to. If the first read finds nothing connected, a drop zone takes the place of the
 * list.
 */
import { useState } from 'react';
import { Database } from '#icon/Database';
import type { KbConnectorInput, KbRootType } from '#shared/records/connectors';
import { DropZoneBox } from '../../controls/drop-zone';
import { GroupHead } from '../../controls/group-head';
import { api } from '../../state/bridge';
import { ExternalServiceConnectorForm, LocalDataConnectorForm } from './add-forms';
import { KbConnectorCard } from './connector-card';
import { localInput, NO_LOCAL_DATA, NO_SERVICE, nextService, serviceInput } from './connector-drafts';
import { useGuides } from './guides';
import { useOverview } from './overview';
import { type Book, ListHead, Messages } from './source-parts';

type FormTab = 'none' | 'local-data' | 'external-svc';

/** Folders, databases and servers outside of the program that the assistant may ask, each with its usage guide. */
export function KbConnectorSection({ book }: { book: Book | null }) {
  const bookKey = book?.key ?? null;
  const pool = useOverview(bookKey, api.kbConnector.getOverview);
  const guides = useGuides(pool, bookKey);
  // The drafts below are kept here and not in the forms, so closing a form or switching to the
  // other one loses nothing that was typed.
  const [formTab, setFormTab] = useState<FormTab>('none');
  const [local, setLocal] = useState(NO_LOCAL_DATA);
  const [service, setService] = useState(NO_SERVICE);
  const [isSubmitting, setSubmitting] = useState(false);
  const [onboardingId, setOnboardingId] = useState<string | null>(null);
  const connectors = pool.overview?.connectors ?? [];

  async function handlePickLocal(mode: KbRootType): Promise<void> {
    pool.setError('');
    const picked = await pool.ask(api.kbConnector.pickLocalPath({ mode }));
    // The draft may have been edited while the picker was open, so the path is merged into the
    // current draft and not into the one this call started with. A cancelled or refused pick
    // leaves the draft alone.
    if (picked && !picked.canceled) setLocal((typed) => ({ ...typed, rootPath: picked.path }));
  }

  // Takes the first dropped path and ignores the rest. It only fills the draft and opens the form:
  // the source is added once the writer submits it.
  function handleDropLocalPaths([rootPath]: string[]): void {
    if (!rootPath) return;
    pool.setError('');
    setLocal({ ...local, rootPath });
    setFormTab('local-data');
    pool.setStatus('已读取拖入的本地路径，确认后点击「添加并识别适配」。');
  }

  // Sends a connector and, once it is accepted, onboards it. `clearForm` runs only on acceptance,
  // so after a refusal the form stays open with its input and can be sent again.
  async function add(input: KbConnectorInput, clearForm: () => void): Promise<void> {
    setSubmitting(true);
    pool.clearMessages();
    const added = await pool.ask(api.kbConnector.add({ ...input, bookKey }));
    setSubmitting(false);
    if (!added) return;
    // The new overview goes in before onboarding starts, so that the connector has a card that can
    // show it is busy.
    pool.show(added.overview);
    clearForm();
    setFormTab('none');
    await runOnboard(added.connector.id, added.connector.name);
  }

  async function handleAddLocal(): Promise<void> {
    const input = localInput(local);
    // An empty path is refused here, before any request is sent.
    if (!input.rootPath) return pool.setError('请先选择或拖入本地目录或 .sqlite / .db 文件。');
    await add(input, () => setLocal(NO_LOCAL_DATA));
  }

  /** Lets the back end look at the source and write its guide. */
  async function runOnboard(id: string, name: string): Promise<void> {
    setOnboardingId(id);
    pool.setError('');
    // Awaited directly instead of through `pool.ask`, because the error message has to name the
    // connector.
    const answer = await api.kbConnector.onboard({ id, bookKey });
    setOnboardingId(null);
    if (!answer.ok) {
      pool.setError(`「${name}」识别适配失败：${answer.error}`);
      // A refusal brings no overview, so the list is read again. A load that succeeds doesn't
      // touch the error set above.
      return pool.load();
    }
    const { overview, profileContent, mode } = answer.data;
    pool.show(overview);
    guides.showNew(id, profileContent);
    const how = mode === 'agent' ? '创作助手自动验证' : '结构探查生成';
    pool.setStatus(`已完成「${name}」识库建档（${how}）。`);
  }

  // Pressing the button of the open form closes it, and pressing the other one switches forms, so
  // both are never open together.
  const toggle = (tab: FormTab, label: string) => (
    <button
      type="button"
      className="button is-small"
      aria-pressed={formTab === tab}
      onClick={() => setFormTab(formTab === tab ? 'none' : tab)}
    >
      {label}
    </button>
  );

  return (
    <section>
      <GroupHead
        title="外部知识库直连"
        note="只读接入本地目录、.sqlite / .db 数据库或外部 MCP / HTTP 服务。新接入默认进入全局资源池，在每本书的助手栏或参考书架中可随时单独勾选挂载。"
      >
        {toggle('local-data', '挂载目录 / SQLite')}
        {toggle('external-svc', '连接外部 MCP / HTTP')}
      </GroupHead>
      <Messages of={pool} />
      {formTab === 'local-data' && (
        <LocalDataConnectorForm
          draft={local}
          onChange={setLocal}
          isSubmitting={isSubmitting}
          onPick={(mode) => void handlePickLocal(mode)}
          onMissingPaths={() => pool.setError('当前拖拽未提供本地文件路径，请点击「选目录」或「选数据库」按钮。')}
          onSubmit={() => void handleAddLocal()}
          onCancel={() => setFormTab('none')}
        />
      )}
      {formTab === 'external-svc' && (
        <ExternalServiceConnectorForm
          draft={service}
          onChange={setService}
          isSubmitting={isSubmitting}
          onSubmit={() => void add(serviceInput(service), () => setService(nextService))}
          onCancel={() => setFormTab('none')}
        />
      )}
      <ListHead title="已接入连接器" count={connectors.length} of={pool} />
      {connectors.length > 0 ? (
        <ul className="entries">
          {connectors.map((connector) => (
            <KbConnectorCard
              key={connector.id}
              connector={connector}
              book={book}
              pool={pool}
              guides={guides}
              isOnboarding={connector.id === onboardingId}
              onOnboard={() => void runOnboard(connector.id, connector.name)}
            />
          ))}
        </ul>
      ) : (
        pool.isRead && (
          <DropZoneBox
            ariaLabel="拖入本地文件夹或 SQLite 数据库以接入"
            className="state"
            onClick={() => setFormTab('local-data')}
            onDropPaths={handleDropLocalPaths}
            onMissingPaths={() => pool.setError('未读取到本地路径，请点击右上角「挂载目录 / SQLite」选择。')}
          >
            <Database className="icon" />
            <b>尚未接入外部知识库</b>
            <p>拖入资料文件夹或 .sqlite / .db 文件即可快速接入，或点击上方按钮配置外部 MCP / HTTP。</p>
          </DropZoneBox>
        )
      )}
    </section>
  );
}
