/*
 * Shows one knowledge connector as a list entry, with its state, its scope and, when opened, its
 * guide. The card keeps no state of its own. Removing it or changing its scope sends a request
 * through the shared pool, and the overview in the reply is shown in place of the old one. Guide
 * text, including what is not yet saved, is held by the shared guides object, which also knows
 * which guide is open.
 */
import { CaretDown } from '#icon/CaretDown';
import { CaretUp } from '#icon/CaretUp';
import { Database } from '#icon/Database';
import { Globe } from '#icon/Globe';
import { TerminalWindow } from '#icon/TerminalWindow';
import { Trash } from '#icon/Trash';
import type { KbConnectorOverview, KbConnectorStatus } from '#shared/records/connectors';
import { BusyButton } from '../../controls/busy-button';
import { IconButton } from '../../controls/icon-button';
import { api } from '../../state/bridge';
import { connectorSummaryTarget, kindLabel } from './connector-drafts';
import type { useGuides } from './guides';
import type { Overview } from './overview';
import { type Book, Facts, localTime, Place, Scope } from './source-parts';

/**
 * Keyed by connector kind. Both kinds that are reached over HTTP share the globe.
 */
const ICONS = { 'local-data': Database, 'mcp-stdio': TerminalWindow, 'mcp-http': Globe, 'http-api': Globe };

interface CardProps {
  connector: KbConnectorStatus;
  /**
   * Null when there is no book; requests then carry a null bookKey.
   */
  book: Book | null;
  pool: Overview<KbConnectorOverview>;
  /**
   * One object for all cards. It has a single openId, so opening one guide closes another.
   */
  guides: ReturnType<typeof useGuides>;
  isOnboarding: boolean;
  onOnboard(): void;
}

export function KbConnectorCard({ connector, book, pool, guides, isOnboarding, onOnboard }: CardProps) {
  const { id, name, effectiveEnabled, hasProfile, lastProbedAt, discoveredTools, hasAuthToken } = connector;
  const bookKey = book?.key ?? null;
  // May be empty, and then the line with the place is left out.
  const target = connectorSummaryTarget(connector);
  const isGuideOpen = guides.openId === id;
  // A newer version may have stored a kind that this one does not know.
  const KindIcon = ICONS[connector.kind] ?? Globe;

  // Clears the old error first, so that it does not stand beside the outcome of this attempt.
  async function handleRemove(): Promise<void> {
    pool.setError('');
    const overview = await pool.ask(api.kbConnector.remove({ id, bookKey }));
    // Without an overview the removal did not go through: the entry and its guide stay as they
    // are, and no success is reported.
    if (!overview) return;
    pool.show(overview);
    // The id is gone from the list, so its guide must not stay open.
    guides.close(id);
    pool.setStatus(`已移除连接器「${name}」。`);
  }

  // Takes one of two changes, the default or the setting for this book, and sends just that field
  // along with id and bookKey. Null is a valid bookEnabled beside true and false, so it must not
  // be dropped as missing.
  async function changeScope(change: { enabledByDefault: boolean } | { bookEnabled: boolean | null }): Promise<void> {
    const overview = await pool.ask(api.kbConnector.updateScope({ id, bookKey, ...change }));
    if (overview) pool.show(overview);
  }

  // A running recognition decides the first button's text before hasProfile does. Facts that do
  // not apply are passed as an empty string or false: with no tools discovered there is no "0
  // 个只读工具".
  return (
    <li className="entry has-icon">
      <KindIcon className="icon" />
      <div className="entry-name">
        <b className="cut" title={name}>
          {name}
        </b>
        <span className="tag is-plain">{kindLabel(connector)}</span>
        <span className={`sign ${effectiveEnabled ? 'is-success' : ''}`}>{effectiveEnabled ? '已生效' : '未启用'}</span>
        <span className={`tag ${hasProfile ? '' : 'is-plain'}`}>{hasProfile ? '已建档' : '待识别'}</span>
      </div>
      <div className="entry-tools">
        <BusyButton
          className="tool"
          title="由助手自动探查结构或工具并生成《知识库调用指南》"
          busy={isOnboarding}
          onClick={onOnboard}
        >
          {isOnboarding ? '识别中…' : hasProfile ? '重新识别' : '识别适配'}
        </BusyButton>
        <button
          type="button"
          className="tool"
          title="查看或微调《知识库调用指南》"
          aria-expanded={isGuideOpen}
          onClick={() => void guides.toggle(id)}
        >
          调用指南
          {isGuideOpen ? <CaretUp className="icon" /> : <CaretDown className="icon" />}
        </button>
        <IconButton icon={Trash} title="移除此连接器" onClick={handleRemove} />
      </div>
      <div className="entry-text">
        {target && <Place path={target} />}
        <Facts
          facts={[
            lastProbedAt ? `最近探查：${localTime(lastProbedAt)}` : '尚未探查',
            discoveredTools?.length ? `${discoveredTools.length} 个只读工具` : '',
            hasAuthToken && '令牌已加密',
          ]}
          error={connector.lastError}
        />
      </div>
      <Scope
        source={connector}
        book={book}
        onDefaultChange={(enabledByDefault) => void changeScope({ enabledByDefault })}
        onBookChange={(bookEnabled) => void changeScope({ bookEnabled })}
      />
      {isGuideOpen && <Guide connector={connector} guides={guides} />}
    </li>
  );
}

/**
 * Edits the guide's text. While it is being read the area is read-only and saving is disabled, so
 * text that has not arrived yet cannot be overwritten by an empty draft. The 1,200 characters are
 * advice: the badge counts, but nothing cuts the text off.
 */
function Guide({ connector: { id, name }, guides }: Pick<CardProps, 'connector' | 'guides'>) {
  const text = guides.textOf(id);
  // Compared by id, so only the card whose guide is being saved shows it.
  const isSaving = guides.savingId === id;
  return (
    <div className="guide">
      <label className="field">
        <span className="field-label">
          《知识库调用指南》（自动注入对话上下文，建议 ≤ 1,200 字）
          <span className="badge">{text.length} 字</span>
        </span>
        <textarea
          className="input is-area"
          rows={8}
          placeholder="点击「识别适配」自动生成，也可在此手动补充库表字段与检索技巧…"
          readOnly={guides.isReading}
          aria-busy={guides.isReading}
          value={text}
          onChange={(event) => guides.type(id, event.target.value)}
        />
      </label>
      <footer>
        <button type="button" className="button is-small" onClick={() => guides.close(id)}>
          收起
        </button>
        <BusyButton
          className="button is-small is-primary"
          disabled={guides.isReading}
          busy={isSaving}
          onClick={() => void guides.save(id, name)}
        >
          {isSaving ? '保存中…' : '保存指南'}
        </BusyButton>
      </footer>
    </div>
  );
}
