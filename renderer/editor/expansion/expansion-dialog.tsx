import './expansion-dialog.css';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { MagicWand } from '#icon/MagicWand';
import { documentTitle } from '#shared/document-file';
import type { ExpansionMaterial } from '#shared/records/expansion';
import type { ExpansionLength } from '#shared/records/settings';
import { cutText } from '#shared/text/cut';
import { MAX_EXPANSION_PROMPT_LENGTH } from '#shared/text/expansion-prompts';
import { trimmedText, withoutUndefined } from '#shared/values';
import { ChannelTargetControls } from '../../channels/channel-target-controls';
import { ModalShell } from '../../controls/dialogs/modal-shell';
import { ChoiceRow } from '../../controls/fields/choices';
import { formatShortcut } from '../../controls/shortcut';
import { useEditorPrefsStore } from '../../state/editor-prefs';
import type { EditorPane } from '../feature-plugin';
import {
  type ExpansionChoices,
  type ExpansionKbCard,
  MAX_EXTRA_INSTRUCTION_CHARS,
  MAX_KB_CARDS,
  resolveExpansionMaterials,
} from './generation';
import type { ExpansionDialog } from './inline-expansion';
import { ExpansionKbSection } from './kb-section';
import { ExpansionMaterialsSection } from './materials-section';
import { openSettings } from './open-settings';

const LENGTH_OPTIONS: readonly { id: ExpansionLength; label: string }[] = [
  { id: 'default', label: '默认' },
  { id: 'short', label: '短 ~150字' },
  { id: 'medium', label: '中 ~400字' },
  { id: 'long', label: '长 ~800字' },
];

interface ExpansionModalProps {
  pane: EditorPane;
  dialog: ExpansionDialog;
  onClose(): void;
  onSubmit(choices: ExpansionChoices): void;
}

/**
 * Lets the writer shape one expansion before it runs. It is mounted for each opening, and what it begins with is
 * read only then: later changes elsewhere take away nothing that was typed.
 */
export function ExpansionModal({ pane, dialog, onClose, onSubmit }: ExpansionModalProps) {
  const { book, relPath, isStandalone } = pane;
  const { target, chapterText, initial } = dialog;
  const prefs = useEditorPrefsStore.getState();
  const stylePrompt = useEditorPrefsStore(({ expansionStylePrompt }) => expansionStylePrompt.trim());
  const [promptDraft, setPromptDraft] = useState(initial?.promptOverride ?? target.prompt);
  const [targetLength, setTargetLength] = useState(initial?.targetLength ?? prefs.expansionDefaultLength);
  const [extraInstruction, setExtraInstruction] = useState(initial?.extraInstruction ?? '');
  const [kbCards, setKbCards] = useState<readonly ExpansionKbCard[]>(initial?.kbCards?.slice(0, MAX_KB_CARDS) ?? []);
  const [wantsMaterials, setWantsMaterials] = useState(initial?.useMaterials ?? prefs.autoIncludeMaterials);
  const [materials, setMaterials] = useState<readonly ExpansionMaterial[] | null>(initial?.materials ?? null);
  const useMaterials = wantsMaterials && book !== null;

  const [asksForMaterials] = useState(materials === null);
  useEffect(() => {
    if (!asksForMaterials) return;
    let isOpen = true;
    void resolveExpansionMaterials(book, target, chapterText).then((found) => {
      // What the writer has added meanwhile stands in front.
      if (isOpen) setMaterials((added) => [...(added ?? []), ...found.filter(notIn(added ?? []))]);
    });
    return () => {
      isOpen = false;
    };
  }, [asksForMaterials, book, target, chapterText]);

  function submit(): void {
    const typed = promptDraft.trim();
    const extra = trimmedText(extraInstruction);
    onSubmit(
      withoutUndefined({
        useMaterials,
        materials: materials ?? [],
        kbCards: kbCards.length > 0 ? kbCards : undefined,
        promptOverride: typed && typed !== target.prompt.trim() ? typed : undefined,
        extraInstruction: extra && cutText(extra, MAX_EXTRA_INSTRUCTION_CHARS),
        targetLength,
      }),
    );
  }

  function submitByEnter(event: KeyboardEvent): void {
    if (event.key !== 'Enter') return;
    const hasOwnUse = (event.target as Element).closest('textarea, button');
    if (hasOwnUse && !event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    event.stopPropagation();
    submit();
  }

  return (
    <ModalShell
      open
      title="AI 括号扩写"
      subtitle={`${book ? `当前作品：《${book.title}》` : '独立章节'} · ${documentTitle(relPath)}`}
      icon={<MagicWand className="icon" />}
      bodyClassName="is-long"
      onClose={onClose}
      footer={
        <>
          <button type="button" className="button" onClick={onClose}>
            取消<kbd className="kbd">Esc</kbd>
          </button>
          <button type="button" className="button is-primary" data-autofocus onClick={submit}>
            生成并预览<kbd>{formatShortcut('Enter')}</kbd>
          </button>
        </>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it listens to the keys of the fields inside. */}
      <div className="expansion-fields" onKeyDown={submitByEnter}>
        <div>
          <span className="field-label">扩写模型与思考强度</span>
          <ChannelTargetControls slot="expansion" disabled={isStandalone} />
        </div>
        <label className="field">
          <span className="field-label">扩写提示（仅本次生效，不改动正文括号原文）</span>
          <textarea
            className="input is-area"
            rows={3}
            maxLength={MAX_EXPANSION_PROMPT_LENGTH}
            placeholder="输入扩写要求…"
            value={promptDraft}
            onChange={(event) => setPromptDraft(event.target.value)}
          />
        </label>
        <div>
          <span className="field-label">目标篇幅</span>
          <ChoiceRow label="目标篇幅" options={LENGTH_OPTIONS} chosen={targetLength} onChoose={setTargetLength} />
        </div>
        <label className="field">
          <span className="field-label">补充要求（可选，最多 200 字）</span>
          <input
            className="input"
            maxLength={MAX_EXTRA_INSTRUCTION_CHARS}
            placeholder="例如：偏冷峻、着重环境氛围、少用心理独白…"
            value={extraInstruction}
            onChange={(event) => setExtraInstruction(event.target.value)}
          />
          {stylePrompt && <span className="field-note">已附带常驻文风：{stylePrompt}</span>}
        </label>
        <ExpansionMaterialsSection
          book={book}
          useMaterials={useMaterials}
          materials={materials}
          onUseMaterialsChange={setWantsMaterials}
          onAddMaterial={(material) =>
            setMaterials((known) => ((known ?? []).every(notSame(material)) ? [material, ...(known ?? [])] : known))
          }
          onToggleMaterial={(path) =>
            setMaterials(
              (known) =>
                known?.map((item) => (item.path === path ? { ...item, selected: !item.selected } : item)) ?? null,
            )
          }
        />
        <ExpansionKbSection
          bookKey={book?.bookRoot ?? null}
          cards={kbCards}
          onChange={setKbCards}
          onOpenSettings={() => openSettings(pane, 'reference')}
        />
      </div>
    </ModalShell>
  );
}

const notSame = (material: ExpansionMaterial) => (other: ExpansionMaterial) => other.path !== material.path;
const notIn = (list: readonly ExpansionMaterial[]) => (material: ExpansionMaterial) => list.every(notSame(material));
