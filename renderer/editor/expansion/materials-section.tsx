/*
 * Lets the writer decide whether notes of the book go along with an expansion prompt, and which.
 * The parent holds the switch and the material list and is told of each change through callbacks;
 * only the picker and its list of candidates are kept here. That list is fetched when the picker
 * is first opened, then filtered twice: once against the materials already shown as chips, and
 * once against the typed text. A pick goes to the parent and closes the picker.
 */
import { type KeyboardEvent, useRef, useState } from 'react';
import { Check } from '#icon/Check';
import { Plus } from '#icon/Plus';
import { type ExpansionMaterial, KIND_LABEL } from '#shared/records/expansion';
import type { WorkspaceBook } from '#shared/records/workspace';
import { SearchField } from '../../controls/fields/search-field';
import { MinimalCheck } from '../../controls/fields/switches';
import { api } from '../../state/bridge';

/**
 * Being a Record over the union, it fails to compile when a new way of matching has no label.
 */
const MATCHED_BY_LABEL: Readonly<Record<ExpansionMaterial['matchedBy'], string>> = {
  wikilink: '双链匹配',
  mention: '名称提及',
  manual: '手动添加',
  fallback: '兜底推荐',
};

/**
 * Applied after the text filter, so notes beyond the first 24 can still be reached by typing more.
 */
const MAX_CANDIDATES = 24;

interface ExpansionMaterialsSectionProps {
  book: WorkspaceBook | null;
  useMaterials: boolean;
  /** Null while they are being looked for. */
  materials: readonly ExpansionMaterial[] | null;
  onUseMaterialsChange(wanted: boolean): void;
  onAddMaterial(material: ExpansionMaterial): void;
  onToggleMaterial(path: string): void;
}

/** The notes of the book that go along with the prompt. */
export function ExpansionMaterialsSection({ book, useMaterials, materials, ...props }: ExpansionMaterialsSectionProps) {
  const [pickerOpen, setPickerOpen] = useState(false);
  // Everything the book offers, including what is already a chip. Those are left out at render
  // time, so the list needs no update when the parent's materials change.
  const [all, setAll] = useState<readonly ExpansionMaterial[]>([]);
  const [loading, setLoading] = useState(false);
  const opener = useRef<HTMLButtonElement>(null);
  // Counts the chips that are switched on, not all that are shown: three materials with one
  // switched off give 2. While the materials are null it is 0.
  const selected = materials?.filter((material) => material.selected).length ?? 0;

  // The focus was inside the picker, which is about to disappear, so it goes back to the button
  // that opened it. That button is rendered only while materials are in use, hence the optional
  // call.
  function closePicker(): void {
    setPickerOpen(false);
    opener.current?.focus();
  }

  async function togglePicker(): Promise<void> {
    // Opens before the request, so that the picker can show its loading text meanwhile. The check
    // below still sees the value from before the click: true there means that the picker is
    // closing and nothing need be fetched. A list that was loaded is used again, while an empty or
    // failed answer leaves nothing behind, so the next opening asks once more.
    setPickerOpen(!pickerOpen);
    if (!book || pickerOpen || all.length > 0 || loading) return;
    setLoading(true);
    const answer = await api.book.listAllMaterials({ bookId: book.id, bookRoot: book.bookRoot });
    if (answer.ok) setAll(answer.data);
    setLoading(false);
  }

  return (
    <section className="materials">
      <header>
        <MinimalCheck
          label="同时读取本作品的大纲、角色和设定"
          checked={useMaterials}
          disabled={!book}
          onChange={props.onUseMaterialsChange}
        />
        {useMaterials && (
          <button
            ref={opener}
            type="button"
            className="tool is-accent"
            aria-expanded={pickerOpen}
            onClick={togglePicker}
          >
            <Plus className="icon" />
            添加设定
          </button>
        )}
      </header>
      {pickerOpen && (
        <Picker
          loading={loading}
          materials={all.filter(({ path }) => !materials?.some((known) => known.path === path))}
          onPick={(material) => {
            // A candidate may carry another kind of match or be unselected. What the writer picks
            // by hand is marked as such and is switched on at once.
            props.onAddMaterial({ ...material, matchedBy: 'manual', selected: true });
            closePicker();
          }}
          onClose={closePicker}
        />
      )}
      {useMaterials && !materials && <p className="field-note">正在打分匹配关联设定笔记…</p>}
      {useMaterials && materials?.length === 0 && (
        <p className="field-note">未自动命中关联设定，可点击右上角「+ 添加设定」手动挑选。</p>
      )}
      {useMaterials && materials && materials.length > 0 && (
        <div className="chips">
          {materials.map(({ path, kind, title, matchedBy, score, selected }) => (
            <button
              key={path}
              type="button"
              className="chip"
              aria-pressed={selected}
              title={`${path}（${MATCHED_BY_LABEL[matchedBy]}，分值 ${score}）`}
              onClick={() => props.onToggleMaterial(path)}
            >
              {selected ? <Check className="icon" weight="bold" /> : <Plus className="icon" weight="bold" />}
              <small>{KIND_LABEL[kind]}</small>
              <span className="cut">{title}</span>
            </button>
          ))}
        </div>
      )}
      <p className="field-note">
        将发送扩写提示与光标前后局部章节内容，并在正文原位直接预览。
        {useMaterials && selected > 0 && ` 已选中 ${selected} 份关联设定。`}
      </p>
    </section>
  );
}

interface PickerProps {
  loading: boolean;
  materials: readonly ExpansionMaterial[];
  onPick(material: ExpansionMaterial): void;
  onClose(): void;
}

function Picker({ loading, materials, onPick, onClose }: PickerProps) {
  const [query, setQuery] = useState('');
  // Lower case on both sides makes the search ignore case. An empty search is contained in every
  // string, so the picker starts with the first 24 candidates.
  const sought = query.trim().toLowerCase();
  const found = materials
    .filter(({ title, name, path }) => [title, name, path].some((text) => text.toLowerCase().includes(sought)))
    .slice(0, MAX_CANDIDATES);

  /** Otherwise the whole dialog would close, with what was typed in it. */
  function closeByEscape(event: KeyboardEvent): void {
    // Other keys pass through untouched, as the writer is typing in the search field inside.
    if (event.key !== 'Escape') return;
    event.preventDefault();
    onClose();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it listens to the keys of what is inside.
    <div className="picker" ref={scrollTo} onKeyDown={closeByEscape}>
      <SearchField
        value={query}
        placeholder="检索设定卡标题或路径…"
        aria-label="检索设定卡标题或路径"
        clearLabel="清空搜索"
        autoFocus
        onChange={setQuery}
      />
      <div className="picker-list">
        {loading ? (
          <p className="field-note">正在加载本书设定列表…</p>
        ) : (
          found.length === 0 && <p className="field-note">没有可添加的设定文档</p>
        )}
        {found.map((material) => (
          <button key={material.path} type="button" className="menu-item" onClick={() => onPick(material)}>
            <small>{KIND_LABEL[material.kind]}</small>
            {material.title}
            <span className="cut">{material.path}</span>
          </button>
        ))}
      </div>
    </div>
  );
}

/** Being always the same function, it is called only when the list appears. */
const scrollTo = (picker: HTMLElement | null) => picker?.scrollIntoView({ block: 'center' });
