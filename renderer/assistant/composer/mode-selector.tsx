/*
 * Shows the active mode on a button and opens a floating list to change it. The modes and the
 * active id come from the assistant's runtime; a choice closes the menu and goes to the store,
 * whose new state then redraws the button. While the menu is open, a listener on the window moves
 * the focus among the options, and the focused button is pressed in the usual way. The last entry
 * leads to the settings for modes and skills instead.
 */
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import { CaretDown } from '#icon/CaretDown';
import { Check } from '#icon/Check';
import { SlidersHorizontal } from '#icon/SlidersHorizontal';
import type { ModeSpec } from '#shared/records/assistant';
import { Floating } from '../../controls/menus/floating';
import { beside } from '../../controls/menus/places';
import { useAssistantStore } from '../../state/assistant-store';
import { useSettingsStore } from '../../state/settings-store';
import { AssistantModeIconGlyph } from '../mode-icons';

/**
 * One shared array, because the selector must return the same reference each time. A new `[]` on
 * each call would look like a change to the store's hook and make it render without end.
 */
const NO_MODES: ModeSpec[] = [];

/** Shows the role that the assistant has in this conversation, and gives it another one. */
export function AssistantModeSelector({ bookKey }: { bookKey: string | null }) {
  const modes = useAssistantStore((state) => state.runtime?.modes ?? NO_MODES);
  const activeModeId = useAssistantStore((state) => state.runtime?.activeModeId);
  const busy = useAssistantStore((state) => state.runtime?.busy ?? false);
  const [isOpen, setOpen] = useState(false);
  const pill = useRef<HTMLButtonElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  const menuId = useId();
  // An unknown or missing id falls back to the first mode. Without modes this is undefined, and
  // the button shows its default name and is disabled.
  const active = modes.find(({ id }) => id === activeModeId) ?? modes[0];
  const about = active ? `创作模式 · ${active.name}：${active.description}` : '切换创作模式';

  const close = () => setOpen(false);
  // The options are looked up at each key press, so the list is current. The entry for managing
  // modes has no such role and is skipped by the arrows.
  useArrowKeys(isOpen, () => [...(menu.current?.querySelectorAll<HTMLElement>('[role=option]') ?? [])]);

  // `busy` is checked again because an answer may begin while the menu is already open; disabling
  // the button doesn't close it. Choosing the active mode just closes the menu.
  function handleSelectMode(modeId: string): void {
    close();
    if (!busy && modeId !== active?.id) void useAssistantStore.getState().setMode(modeId);
  }

  return (
    <>
      <button
        ref={pill}
        type="button"
        className="tool"
        title={busy ? '回复生成中暂不可切换创作模式' : about}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-controls={isOpen ? menuId : undefined}
        disabled={busy || modes.length === 0}
        onClick={() => setOpen(!isOpen)}
      >
        <AssistantModeIconGlyph icon={active?.icon} size={12} weight="duotone" />
        <span className="cut">{active?.name ?? '自由协作'}</span>
        <CaretDown className="icon" weight="bold" />
      </button>
      {isOpen && (
        <Floating
          ref={menu}
          id={menuId}
          opener={pill.current!}
          place={beside({ gap: 6, isAbove: true })}
          onClose={close}
          className="menu modes"
          role="dialog"
          aria-label="选择创作模式"
        >
          <h3 className="menu-title">切换创作模式</h3>
          <div role="listbox" aria-label="创作模式列表">
            {modes.map((mode) => (
              <button
                key={mode.id}
                type="button"
                role="option"
                className="menu-item"
                aria-selected={mode === active}
                title={mode.description}
                onClick={() => handleSelectMode(mode.id)}
              >
                <AssistantModeIconGlyph icon={mode.icon} size={14} weight={mode === active ? 'duotone' : 'regular'} />
                <span className="cut">
                  {mode.name} {!mode.builtIn && <em className="tag">自定义</em>}{' '}
                  {mode.boundSkillIds.length > 0 && <em className="badge">{mode.boundSkillIds.length} 技能</em>}
                  {mode.description && <small>{mode.description}</small>}
                </span>
                {mode === active && <Check className="icon" />}
              </button>
            ))}
          </div>
          <div className="menu-line" />
          <button
            type="button"
            className="menu-item"
            onClick={() => {
              close();
              void useSettingsStore.getState().openModal('skills', bookKey);
            }}
          >
            <SlidersHorizontal className="icon" />
            <span className="cut">管理模式与技能…</span>
          </button>
        </Floating>
      )}
    </>
  );
}

/** The arrow keys walk through the options wherever the focus is: the menu takes none when it opens. */
function useArrowKeys(isOpen: boolean, options: () => HTMLElement[]): void {
  // An effect event sees the `options` of the latest render, so the listener needn't be registered
  // again whenever that function changes.
  const walk = useEffectEvent((event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const all = options();
    if (!step || all.length === 0) return;
    event.preventDefault();
    // Together with listening in the capture phase, this keeps the key from the element that has
    // the focus, such as a text field that would act on the arrow as well.
    event.stopPropagation();
    const at = all.indexOf(document.activeElement as HTMLElement);
    // With the focus outside the list, either arrow goes to the first option. Otherwise it wraps:
    // of 4 options, down from 3 gives (3 + 1 + 4) % 4 = 0, and up from 0 gives 3.
    all[at < 0 ? 0 : (at + step + all.length) % all.length]!.focus();
  });
  useEffect(() => {
    if (!isOpen) return;
    const listener = (event: KeyboardEvent) => walk(event);
    // Removing the listener needs the same capture flag, or it would stay after the menu has
    // closed.
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, [isOpen]);
}
