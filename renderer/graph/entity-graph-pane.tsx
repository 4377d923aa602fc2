import './entity-graph.css';
import { type CSSProperties, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { ArrowsClockwise } from '#icon/ArrowsClockwise';
import { CornersOut } from '#icon/CornersOut';
import { Graph } from '#icon/Graph';
import { summaryOf } from '#shared/book-index';
import type { EntityGraph, EntityGraphNode, MaterialKind } from '#shared/records/book';
import type { WorkspaceBook } from '#shared/records/workspace';
import { SearchField } from '../controls/fields/search-field';
import { MinimalCheck } from '../controls/fields/switches';
import { ErrorNote } from '../controls/notes';
import { api, newestOnly } from '../state/bridge';
import { useSettingsStore } from '../state/settings-store';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { EntityGraphView } from './graph-view';

/** The people, places and things of the current book, and what connects them. */
export function EntityGraphPane() {
  const book = useWorkspaceStore(activeBook);
  if (!book) return <p className="state">请先打开一本小说，再查看人物与设定关系图谱。</p>;
  return <BookGraph book={book} />;
}

function BookGraph({ book }: { book: WorkspaceBook }) {
  const theme = useSettingsStore((state) => state.theme);
  const [view, setView] = useState<EntityGraphView | null>(null);
  const [isShown, setIsShown] = useState(false);
  const [hovered, setHovered] = useState<EntityGraphNode | null>(null);
  const [query, setQuery] = useState('');
  const [includeOutline, setIncludeOutline] = useState(false);
  const { graph, loading, error, fetchGraph } = useGraph(book, includeOutline, isShown);

  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { jumpToDocumentLocation } = useWorkspaceStore.getState();
    const created = new EntityGraphView(host.current!, {
      onHover: setHovered,
      onClick: ({ workspaceRelPath }) => void (workspaceRelPath && jumpToDocumentLocation(workspaceRelPath, {})),
      onShown: setIsShown,
    });
    setView(created);
    return () => created.dispose();
  }, []);
  useEffect(() => void (graph && view?.show(graph)), [view, graph]);
  useEffect(() => view?.search(query), [view, query]);
  useEffect(() => void (theme && view?.followTheme()), [view, theme]);

  return (
    <section className="sheet graph" aria-label="关系图谱">
      <header className="graph-tools">
        <Graph className="icon" />
        <h2 className="cut">《{book.title}》人物与设定关系图谱</h2>
        <Legend kind="character" />
        <Legend kind="setting" />
        {includeOutline && <Legend kind="outline" />}
        <SearchField
          value={query}
          placeholder="过滤角色 / 设定…"
          aria-label="过滤角色 / 设定"
          clearLabel="清空过滤"
          onChange={setQuery}
          onKeyDown={({ key }) => key === 'Enter' && view?.openFound()}
        />
        <MinimalCheck label="纳入大纲" checked={includeOutline} onChange={setIncludeOutline} />
        <button type="button" className="tool" title="居中缩放适配全图" onClick={() => view?.fit()}>
          <CornersOut className="icon" />
          居中
        </button>
        <button
          type="button"
          className="tool"
          title="重新扫描人物与设定"
          disabled={loading}
          aria-busy={loading}
          onClick={fetchGraph}
        >
          <ArrowsClockwise className="icon" />
          {loading ? '扫描中…' : '刷新'}
        </button>
      </header>
      <div className="graph-body">
        <div ref={host} className="graph-stage" role="img" aria-label={`《${book.title}》人物与设定关系图谱`} />
        <div className="graph-notice">
          <ErrorNote>{error}</ErrorNote>
        </div>
        {!loading && !error && graph?.nodes.length === 0 && (
          <p className="state">
            <Graph className="icon" />
            <span>
              当前作品的 <code>人物/</code> 与 <code>设定/</code> 目录暂无 Markdown 实体卡
            </span>
          </p>
        )}
        {hovered && <HoverCard node={hovered} />}
      </div>
    </section>
  );
}

/** Reads the graph anew whenever the book may have changed, but not while nobody sees it. */
function useGraph(book: WorkspaceBook, includeOutline: boolean, isShown: boolean) {
  const [graph, setGraph] = useState<EntityGraph | null>(null);
  const [loading, setLoading] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [asking] = useState(newestOnly);

  async function fetchGraph(): Promise<void> {
    const isNewest = asking();
    setLoading(true);
    setError(null);
    const answer = await api.graph.getEntityGraph({ bookId: book.id, bookRoot: book.bookRoot, includeOutline });
    if (!isNewest()) return;
    setLoading(false);
    if (!answer.ok) return setError(answer.error);
    // The same graph stays as the writer has arranged it.
    setGraph((before) => (JSON.stringify(before) === JSON.stringify(answer.data) ? before : answer.data));
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is another function each time.
  useEffect(() => void (isShown && fetchGraph()), [book, includeOutline, isShown]);
  return { graph, loading, error, fetchGraph };
}

const KINDS: Record<MaterialKind, string> = { character: '人物', setting: '设定', outline: '大纲' };
const colorOf = (kind: MaterialKind) => ({ '--colour': `var(--entity-${kind})` }) as CSSProperties;

const Legend = ({ kind }: { kind: MaterialKind }) => (
  <span className="legend">
    <i style={colorOf(kind)} />
    {KINDS[kind]}
  </span>
);

const HoverCard = ({ node }: { node: EntityGraphNode }) => (
  <aside className="graph-card" style={colorOf(node.kind)}>
    <p>
      <span className="tag">{KINDS[node.kind]}</span>
      <b className="cut">{node.title}</b>
      关联 {node.degree}
    </p>
    {node.aliases.length > 0 && <p>别名：{node.aliases.join('、')}</p>}
    <p>{summaryOf(node) || '（暂无正文摘要）'}</p>
    <small>单击节点即可打开 {node.bookRelPath}</small>
  </aside>
);
