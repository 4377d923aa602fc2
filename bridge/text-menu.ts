import type { EditCommand } from '#shared/page-channel';

/** For each command its label, and the command of the page that tells whether there is anything to do for it. */
const ENTRIES: readonly [command: EditCommand, label: string, enabledWith: string][] = [
  ['undo', '撤销', 'undo'],
  ['cut', '剪切', 'cut'],
  ['copy', '复制', 'copy'],
  ['paste', '粘贴', 'insertText'],
  ['selectAll', '全选', 'selectAll'],
];

const HIGHLIGHTED = 'is-highlighted';

let menu: HTMLElement | null = null;

function close(): void {
  menu?.remove();
  menu = null;
}

/**
 * Shows a menu for the text that was clicked, in place of the browser's, which offers passwords and developer tools.
 * The text keeps the focus meanwhile: losing it would end a renaming. The page's styles are those of every menu.
 */
export function showTextMenu(event: MouseEvent, edit: (command: EditCommand) => void): void {
  close();
  menu = document.createElement('div');
  menu.className = 'menu text-menu';
  menu.role = 'menu';
  menu.popover = 'manual';
  for (const [command, label, enabledWith] of ENTRIES) {
    const item = document.createElement('button');
    item.type = 'button';
    item.role = 'menuitem';
    item.className = 'menu-item';
    item.textContent = label;
    item.disabled = !document.queryCommandEnabled(enabledWith);
    item.onclick = () => {
      close();
      edit(command);
    };
    menu.append(item);
  }
  // What lies outside of a modal dialog takes no clicks.
  const [target] = event.composedPath() as [HTMLElement];
  (target.closest('dialog') ?? document.body).append(menu);
  menu.showPopover();
  menu.style.left = `${Math.max(0, Math.min(event.clientX, innerWidth - menu.offsetWidth))}px`;
  menu.style.top = `${Math.max(0, Math.min(event.clientY, innerHeight - menu.offsetHeight))}px`;
}

/**
 * To be called before the page has listeners: what is pressed in the menu is not for the page, which would close the
 * popover that the text lies in.
 */
export function watchTextMenu(): void {
  for (const type of ['pointerdown', 'mousedown'] as const) window.addEventListener(type, pressed, true);
  window.addEventListener('keydown', typed, true);
  for (const type of ['blur', 'resize', 'scroll']) {
    window.addEventListener(type, (event) => event.target !== menu && close(), { capture: true, passive: true });
  }
}

function pressed(event: MouseEvent): void {
  if (menu?.contains(event.target as Node)) {
    event.preventDefault();
    event.stopImmediatePropagation();
  } else close();
}

/** The keys go to the text, so the menu takes from them what is meant for it. Any other key closes it. */
function typed(event: KeyboardEvent): void {
  if (!menu) return;
  const items = [...menu.querySelectorAll<HTMLElement>(':enabled')];
  const at = items.findIndex((item) => item.classList.contains(HIGHLIGHTED));
  const highlight = (next: number) => {
    items[at]?.classList.remove(HIGHLIGHTED);
    items.at(next % items.length)?.classList.add(HIGHLIGHTED);
  };
  if (event.key === 'ArrowDown') highlight(at + 1);
  else if (event.key === 'ArrowUp') highlight(Math.max(at, 0) - 1);
  else if (event.key === 'Enter' && at >= 0) items[at]!.click();
  else {
    close();
    if (event.key !== 'Escape') return;
  }
  event.preventDefault();
  event.stopImmediatePropagation();
}
