import type { EditCommand } from '#shared/page-channel';

/** For each command its label, and the command of the page that tells whether there is anything to do for it. */
const ENTRIES: readonly [command: EditCommand, label: string, enabledWith: string][] = [
  ['undo', '撤销', 'undo'],
  ['cut', '剪切', 'cut'],
  ['copy', '复制', 'copy'],
  ['paste', '粘贴', 'insertText'],
  ['selectAll', '全选', 'selectAll'],
];

let closeOpen = () => {};

/**
 * Shows a menu for the text that was clicked, in place of the browser's, which offers passwords and developer tools.
 * The text keeps the focus meanwhile: losing it would end a renaming. The page's styles are those of every menu.
 */
export function showTextMenu(event: MouseEvent, edit: (command: EditCommand) => void): void {
  closeOpen();
  const menu = document.createElement('div');
  menu.className = 'menu text-menu';
  menu.role = 'menu';
  menu.popover = 'manual';
  const items = ENTRIES.map(([command, label, enabledWith]) => {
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
    return item;
  });
  menu.append(...items);
  // What lies outside of a modal dialog takes no clicks.
  const [target] = event.composedPath() as [HTMLElement];
  (target.closest('dialog') ?? document.body).append(menu);
  menu.showPopover();
  menu.style.left = `${Math.max(0, Math.min(event.clientX, innerWidth - menu.offsetWidth))}px`;
  menu.style.top = `${Math.max(0, Math.min(event.clientY, innerHeight - menu.offsetHeight))}px`;

  const listening = new AbortController();
  const { signal } = listening;
  const close = () => {
    listening.abort();
    menu.remove();
  };
  closeOpen = close;
  menu.onpointerdown = (event) => event.stopPropagation();
  menu.onmousedown = (event) => event.preventDefault();
  menu.oncontextmenu = (event) => event.preventDefault();
  for (const type of ['blur', 'resize', 'wheel'] as const)
    window.addEventListener(type, close, { signal, passive: true });
  window.addEventListener('pointerdown', (event) => !menu.contains(event.target as Node) && close(), {
    signal,
    capture: true,
  });
  window.addEventListener(
    'keydown',
    (event) =>
      pressed(
        event,
        items.filter((item) => !item.disabled),
        close,
      ),
    {
      signal,
      capture: true,
    },
  );
}

/** The keys go to the text, so the menu takes from them what is meant for it. Any other key closes it. */
function pressed(event: KeyboardEvent, items: readonly HTMLElement[], close: () => void): void {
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

const HIGHLIGHTED = 'is-highlighted';
