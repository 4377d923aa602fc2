/*
 * Lists the stored API connections and opens one form below them, either empty or for a chosen
 * connection. The settings store owns the connections and the targets that use them; rows and
 * dialogs call its actions, and the result comes back through the selectors. The page itself keeps
 * just one piece of state, which tells whose form is open. A list that was not read and keys that
 * were lost get a notice of their own, so that neither is mistaken for an empty list.
 */
import { useState } from 'react';
import { Plugs } from '#icon/Plugs';
import { Plus } from '#icon/Plus';
import { Trash } from '#icon/Trash';
import { WarningCircle } from '#icon/WarningCircle';
import { KEYS_ARE_LOST, type ListedApiConnection } from '#shared/records/models';
import type { ChannelSlot } from '#shared/records/settings';
import { targetOf } from '../../channels/channel-choice';
import { GroupHead } from '../../controls/group-head';
import { IconButton } from '../../controls/icon-button';
import { askWriter } from '../../state/overlay-store';
import { useSettingsStore } from '../../state/settings-store';
import { Unread } from '../unread';
import { PROTOCOL_OPTIONS } from './connection-draft';
import { ApiConnectionForm } from './connection-form';

/**
 * Shares one state variable with the connection ids, so it must never equal a real id.
 */
const NEW = '__new__';

/** The writer's connections to services with models. */
export function ApiConnectionsTab() {
  const connections = useSettingsStore((state) => state.apiConnections);
  // An empty array alone does not prove that nothing is stored. The empty note, and the form's
  // hint that this is the only choice, both wait for this to be true.
  const isRead = useSettingsStore((state) => state.loadErrors.apiConnections === null);
  const areKeysLost = useSettingsStore((state) => state.areKeysLost);
  // Yields a plain boolean, so the page renders again for a changed answer and not for every
  // change of the settings. Without settings both targets are undefined and the answer is false.
  const usesTools = useSettingsStore(({ settings }) =>
    [settings?.assistantTarget, settings?.expansionTarget].some((target) => target?.kind === 'external-cli'),
  );
  // null means no form, NEW an empty one, anything else the id of the connection being edited. It
  // is also the form's key, so going from 'c1' to NEW mounts a fresh form instead of carrying the
  // typed text over.
  const [formOf, setFormOf] = useState<string | null>(null);
  // Looked up on every render rather than stored. If the connection leaves the list, this becomes
  // undefined and the form disappears even while formOf still holds the id. For NEW nothing is
  // found, and the form starts without a connection.
  const edited = connections.find(({ id }) => id === formOf);

  // Serves both the rows and the form. A deletion that did not succeed leaves the form open, and
  // so does deleting a connection other than the edited one.
  async function remove(id: string): Promise<void> {
    if ((await useSettingsStore.getState().deleteApiConnection(id)) && id === formOf) setFormOf(null);
  }

  return (
    <div className="settings-page">
      <section>
        <GroupHead title="已添加的 API 接口" note="添加常用模型服务接口后，即可在创作助手与正文扩写中直接选用。">
          <button
            type="button"
            className={`button is-small ${formOf || connections.length === 0 ? '' : 'is-primary'}`}
            aria-pressed={formOf === NEW}
            onClick={() => setFormOf(NEW)}
          >
            <Plus className="icon" />
            添加 API 接口
          </button>
        </GroupHead>
        {areKeysLost ? <LostKeys /> : <Unread list="apiConnections" name="已添加的 API 接口" />}
        {connections.length > 0 ? (
          <ul className="entries">
            {connections.map((connection) => (
              <Connection
                key={connection.id}
                connection={connection}
                isEdited={connection.id === formOf}
                onEdit={() => setFormOf(connection.id)}
                onDelete={() => remove(connection.id)}
              />
            ))}
          </ul>
        ) : (
          isRead && !formOf && <Nothing onAdd={() => setFormOf(NEW)} />
        )}
      </section>
      {(formOf === NEW || edited) && (
        <ApiConnectionForm
          key={formOf}
          edited={edited}
          isOnlyChoice={isRead && connections.length === 0 && !usesTools}
          onDelete={remove}
          onClose={() => setFormOf(null)}
        />
      )}
    </div>
  );
}

/** Offers to begin anew where the stored keys cannot be decrypted any more. */
function LostKeys() {
  // Only puts the question; the keys are set aside from onConfirm, so declining changes nothing.
  const ask = () =>
    askWriter({
      kind: 'confirm',
      title: '重新填写密钥',
      message:
        '解不开的密钥文件会改名留在原处，不会删除。接口的地址和模型都还在，只有密钥和外部知识库的访问令牌要重新填写。确定继续吗？',
      confirmLabel: '重新填写',
      onConfirm: () => useSettingsStore.getState().setLostKeysAside(),
    });
  return (
    <p className="banner is-error" role="alert">
      <WarningCircle className="icon" />
      <span>{KEYS_ARE_LOST}</span>
      <button type="button" className="button" onClick={ask}>
        重新填写密钥
      </button>
    </p>
  );
}

const Nothing = ({ onAdd }: { onAdd(): void }) => (
  <div className="state">
    <Plugs className="icon" />
    <b>尚未添加 API 接口</b>
    <p>点击右上角「添加 API 接口」，选择接口协议并填写地址与密钥，即可获取可用模型列表。</p>
    <div>
      <button type="button" className="button is-primary" onClick={onAdd}>
        立即添加
      </button>
    </div>
  </div>
);

interface ConnectionProps {
  connection: ListedApiConnection;
  isEdited: boolean;
  onEdit(): void;
  onDelete(): void;
}

function Connection({ connection, isEdited, onEdit, onDelete }: ConnectionProps) {
  // A protocol without an entry in PROTOCOL_OPTIONS leaves its tag blank instead of failing, and
  // an empty default model is shown as not set.
  const { name, protocol, baseUrl, defaultModel, enabledModels } = connection;
  const servesAssistant = useServes('assistant', connection.id);
  const servesExpansion = useServes('expansion', connection.id);
  // Builds a click handler for a slot: calling it during render changes nothing, the returned
  // function does. Afterwards the store's new target moves the default tag to this row through
  // useServes.
  const use = (slot: ChannelSlot) => () =>
    void useSettingsStore.getState().setChannelTarget(slot, targetOf(connection));
  return (
    <li className={`entry ${servesAssistant || servesExpansion ? 'is-used' : ''}`}>
      <div className="entry-name">
        <b className="cut" title={name}>
          {name}
        </b>
        <span className="tag is-plain">{PROTOCOL_OPTIONS.find(({ value }) => value === protocol)?.label}</span>
        <KeySign {...connection} />
        {servesAssistant && <span className="tag">助手默认</span>}
        {servesExpansion && <span className="tag">扩写默认</span>}
      </div>
      <div className="entry-tools">
        <button type="button" className="tool" aria-pressed={isEdited} onClick={onEdit}>
          编辑
        </button>
        <button type="button" className="tool" onClick={use('assistant')}>
          用于创作助手
        </button>
        <button type="button" className="tool" onClick={use('expansion')}>
          用于正文扩写
        </button>
        <IconButton icon={Trash} title="删除此接口" aria-label={`删除 ${name}`} onClick={onDelete} />
      </div>
      <p className="entry-note is-whole cut" title={baseUrl}>
        {baseUrl} · 默认模型：{defaultModel || '未设置'} · 已启用 {enabledModels.length} 个模型
      </p>
    </li>
  );
}

/**
 * A stored key is checked first, so a connection that could do without one still shows its masked
 * key. The warning is left for a key that is both missing and required.
 */
function KeySign({ hasApiKey, maskedApiKey, apiKeyOptional }: ListedApiConnection) {
  if (hasApiKey) return <span className="sign is-success">已配密钥 · {maskedApiKey}</span>;
  return apiKeyOptional ? <span className="sign">本地免密钥</span> : <span className="sign is-warning">未填密钥</span>;
}

/** Whether the slot uses this connection. Earlier versions stored it as the provider. */
const useServes = (slot: ChannelSlot, id: string): boolean =>
  useSettingsStore(({ settings }) => {
    // The slot name forms the settings key: 'assistant' reads assistantTarget, 'expansion' reads
    // expansionTarget.
    const target = settings?.[`${slot}Target`];
    // providerId counts only where connectionId is null or undefined. A target with connectionId
    // 'c2' and providerId 'c1' marks c2 alone, and an external tool marks no connection.
    return target?.kind === 'builtin-engine' && (target.connectionId ?? target.providerId) === id;
  });
