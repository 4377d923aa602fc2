import { type FormEvent, type KeyboardEvent, type MouseEvent, memo, useRef, useState } from 'react';
import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { Eye } from '#icon/Eye';
import { EyeSlash } from '#icon/EyeSlash';
import { Trash } from '#icon/Trash';
import type { ListedApiConnection } from '#shared/records/models';
import type { ApiProtocol } from '#shared/records/settings';
import { BusyButton } from '../../controls/busy-button';
import { FlatSelect } from '../../controls/fields/flat-select';
import { SearchField } from '../../controls/fields/search-field';
import { MinimalCheck } from '../../controls/fields/switches';
import { IconButton } from '../../controls/icon-button';
import { type Outcome, OutcomeNote } from '../../controls/notes';
import { useSettingsStore } from '../../state/settings-store';
import { showForm } from '../show-form';
import {
  type ConnectionDraft,
  draftOf,
  isEndpointChanged,
  offeredModels,
  PROTOCOL_OPTIONS,
  probePayload,
  savePayload,
  withFetchedModels,
  withModel,
  withProtocol,
  withTypedModel,
} from './connection-draft';

interface ApiConnectionFormProps {
  /** Absent for a new connection. */
  edited?: ListedApiConnection;
  /** Whether there is nothing else yet that could serve the assistant and the expansions. */
  isOnlyChoice: boolean;
  onDelete(id: string): void;
  onClose(): void;
}

/** Edits one connection. What was typed stays in the form until it is saved. */
export function ApiConnectionForm({ edited, isOnlyChoice, onDelete, onClose }: ApiConnectionFormProps) {
  const [draft, setDraft] = useState(() => draftOf(edited));
  const [keyShown, setKeyShown] = useState(false);
  const [notice, setNotice] = useState<Outcome | null>(null);
  const [work, setWork] = useState<'testing' | 'saving' | null>(null);
  const isCancelled = useRef(false);
  const latest = useRef(draft);
  latest.current = draft;
  const { saveApiConnection, testAndSaveApiConnection } = useSettingsStore.getState();
  const testing = work === 'testing';
  const busy = work !== null;
  const incomplete = !draft.name.trim() || !draft.baseUrl.trim();
  const hasKey = edited?.hasApiKey ?? false;
  const hints = keyHints(draft, edited);
  const type = (field: 'name' | 'baseUrl' | 'apiKey') => (event: { target: HTMLInputElement }) =>
    setDraft({ ...draft, [field]: event.target.value });

  const payload = () => ({ ...savePayload(draft, edited?.id), ...(isOnlyChoice && { applyTo: 'both' as const }) });

  async function during<T>(started: typeof work, request: Promise<T>): Promise<T> {
    setWork(started);
    const answer = await request;
    setWork(null);
    return answer;
  }

  // Saving and testing may take long, and another form may be open by then. That one stays open.
  async function save({ currentTarget: button }: MouseEvent): Promise<void> {
    setNotice(null);
    if ((await during('saving', saveApiConnection(payload()))) && button.isConnected) onClose();
  }

  async function testAndSave(event: FormEvent): Promise<void> {
    event.preventDefault();
    const form = event.currentTarget;
    setNotice(null);
    /** What the writer has changed or deleted since, in another form, must not come back as it was. */
    const isOutdated = () =>
      edited !== undefined &&
      JSON.stringify(useSettingsStore.getState().apiConnections.find(({ id }) => id === edited.id)) !==
        JSON.stringify(edited);
    /** What was typed since would be lost with the form. */
    const hasMore = () =>
      form.isConnected && JSON.stringify(savePayload(latest.current)) !== JSON.stringify(savePayload(draft));
    const request = testAndSaveApiConnection(payload(), () => isCancelled.current || isOutdated() || hasMore());
    const { ok, saved, message } = await during('testing', request);
    if (saved && form.isConnected) onClose();
    else if (!ok) setNotice({ ok: false, text: message });
    else if (hasMore()) setNotice({ ok: true, text: `${message}。测试时又有改动，请再次保存。` });
  }

  function cancel(): void {
    isCancelled.current = true;
    onClose();
  }

  async function clearKey(): Promise<void> {
    const { apiKey: _, ...payload } = savePayload(draft, edited?.id);
    if (!(await during('saving', saveApiConnection({ ...payload, clearApiKey: true })))) return;
    setDraft((typed) => ({ ...typed, apiKey: '' }));
    setNotice({ ok: true, text: '已清除已保存的 API 密钥' });
  }

  return (
    <form className="form" ref={showForm} onSubmit={testAndSave}>
      <header className="form-head">
        <h4>{edited ? `编辑接口：${edited.name}` : '添加 API 接口'}</h4>
        <p>填写接口地址与密钥后，点击「获取模型列表」即可实时拉取并勾选常用模型。</p>
      </header>
      <label className="field">
        <span className="field-label">名称</span>
        <input className="input" value={draft.name} placeholder="例如：DeepSeek / OpenRouter" onChange={type('name')} />
      </label>
      <div className="field">
        <span className="field-label">协议</span>
        <FlatSelect
          ariaLabel="接口协议"
          value={draft.protocol}
          options={PROTOCOL_OPTIONS}
          onChange={(protocol) => setDraft(withProtocol(draft, protocol as ApiProtocol))}
        />
      </div>
      <label className="field">
        <span className="field-label">接口地址</span>
        <input
          className="input"
          value={draft.baseUrl}
          placeholder={PROTOCOL_OPTIONS.find(({ value }) => value === draft.protocol)?.address}
          spellCheck={false}
          onChange={type('baseUrl')}
        />
      </label>
      <div className="field">
        <label className="field-label" htmlFor="api-key">
          <span>
            API 密钥<small>{hints.ofField}</small>
          </span>
        </label>
        <span className={`with-tool ${hasKey ? 'has-two' : ''}`}>
          <input
            className="input"
            id="api-key"
            type={keyShown ? 'text' : 'password'}
            autoComplete="off"
            spellCheck={false}
            value={draft.apiKey}
            placeholder={hints.inField}
            onChange={type('apiKey')}
          />
          <span>
            <IconButton
              icon={keyShown ? EyeSlash : Eye}
              title={keyShown ? '隐藏密钥' : '显示密钥'}
              onClick={() => setKeyShown(!keyShown)}
            />
            {hasKey && <IconButton icon={Trash} title="清除已保存密钥" disabled={busy} onClick={clearKey} />}
          </span>
        </span>
      </div>
      <Models draft={draft} id={edited?.id} onChange={setDraft} onNotice={setNotice} />
      <footer className="form-foot">
        <OutcomeNote of={notice} />
        <button type="button" className="button is-quiet" onClick={cancel}>
          取消
        </button>
        {edited && (
          <button
            type="button"
            className="button is-quiet is-danger"
            disabled={busy}
            onClick={() => onDelete(edited.id)}
          >
            删除
          </button>
        )}
        <i className="is-aside" />
        <button type="button" className="button" disabled={busy || incomplete} onClick={save}>
          保存
        </button>
        <BusyButton type="submit" className="button is-primary" disabled={busy || incomplete} busy={testing}>
          {testing ? '正在测试…' : '测试连接并保存'}
        </BusyButton>
      </footer>
    </form>
  );
}

interface ModelsProps {
  draft: ConnectionDraft;
  id?: string;
  onChange(change: (draft: ConnectionDraft) => ConnectionDraft): void;
  onNotice(notice: Outcome | null): void;
}

/** Which of the service's models can be chosen elsewhere, and which one is the default. */
function Models({ draft, id, onChange, onNotice }: ModelsProps) {
  const [filter, setFilter] = useState('');
  const [typed, setTyped] = useState('');
  const [fetching, setFetching] = useState(false);
  const offered = offeredModels(draft);

  async function fetchModels(): Promise<void> {
    onNotice(null);
    setFetching(true);
    const answer = await useSettingsStore.getState().fetchApiModels(probePayload(draft, id));
    setFetching(false);
    if (!answer.ok) return onNotice({ ok: false, text: answer.error });
    const { models, message } = answer.data;
    onChange((draft) => withFetchedModels(draft, models));
    onNotice({ ok: true, text: message || `已获取 ${models.length} 个模型` });
  }

  function add(): void {
    onChange((draft) => withTypedModel(draft, typed));
    setTyped('');
  }

  function addByEnter(event: KeyboardEvent): void {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    event.stopPropagation();
    add();
  }

  return (
    <div className="is-whole">
      <div className="models-head">
        <span className="field-label">可用模型（已启用 {draft.enabledModels.length} 个）</span>
        {(offered.length > 4 || filter.trim()) && (
          <SearchField
            value={filter}
            placeholder="搜索模型名称…"
            aria-label="搜索模型名称"
            clearLabel="清空搜索"
            onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
            onChange={setFilter}
          />
        )}
        <BusyButton
          className="button is-small"
          disabled={!draft.baseUrl.trim()}
          busy={fetching}
          icon={ArrowsClockwise}
          onClick={fetchModels}
        >
          {fetching ? '正在获取…' : '获取模型列表'}
        </BusyButton>
      </div>
      {offered.length > 0 && (
        <ModelList
          enabledModels={draft.enabledModels}
          listedModels={draft.listedModels}
          defaultModel={draft.defaultModel}
          filter={filter}
          onChange={onChange}
        />
      )}
      <div className="add-row">
        <input
          className="input"
          value={typed}
          placeholder="手动输入模型 ID 后回车添加…"
          aria-label="手动输入模型 ID"
          spellCheck={false}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={addByEnter}
        />
        <button type="button" className="button" disabled={!typed.trim()} onClick={add}>
          添加
        </button>
      </div>
    </div>
  );
}

interface ModelListProps extends Pick<ConnectionDraft, 'enabledModels' | 'listedModels' | 'defaultModel'> {
  filter: string;
  onChange: ModelsProps['onChange'];
}

/** Some services have thousands of models, which must not be drawn again with each letter typed elsewhere. */
const ModelList = memo(function ModelList({ filter, onChange, ...draft }: ModelListProps) {
  return (
    <ul className="models">
      {offeredModels(draft, filter).map((model) => {
        const isOn = draft.enabledModels.includes(model);
        const isDefault = model === draft.defaultModel;
        return (
          <li key={model} className="model">
            <MinimalCheck
              label={model}
              checked={isOn}
              onChange={(checked) => onChange((draft) => withModel(draft, model, checked))}
            />
            {isOn && (
              <button
                type="button"
                className={isDefault ? 'tag' : 'tool'}
                aria-pressed={isDefault}
                onClick={() => onChange((draft) => ({ ...draft, defaultModel: model }))}
              >
                {isDefault ? '默认' : '设为默认'}
              </button>
            )}
          </li>
        );
      })}
    </ul>
  );
});

function keyHints(draft: ConnectionDraft, edited: ListedApiConnection | undefined) {
  if (edited?.hasApiKey) {
    return isEndpointChanged(draft, edited)
      ? { ofField: '（已改地址或协议，请重新填写密钥）', inField: '输入 API 密钥' }
      : { ofField: `（已保存：${edited.maskedApiKey}，留空则沿用）`, inField: '输入新密钥以覆盖，或留空沿用' };
  }
  return draft.protocol === 'ollama'
    ? { ofField: '（本地服务可选）', inField: '本地服务可留空' }
    : { ofField: '', inField: '输入 API 密钥' };
}
