import type { EditCommand } from '#shared/page-channel';
import { showTextMenu, watchTextMenu } from './text-menu';

/** What a person may want of the host, once the browser does not do it. */
interface Wishes {
  openWindow(address: string): void;
  edit(command: EditCommand): void;
  quit(): void;
}

/**
 * Keeps the browser's own ways out of the application: its shortcuts, its menu, its zoom, new tabs
 * and opening dropped files. The page's own handlers go first; what they handle is theirs.
 */
export function keepBrowserOut(platform: string, { openWindow, edit, quit }: Wishes): void {
  const isMac = platform === 'darwin';
  afterPage('keydown', (event) => {
    if (!isBrowserShortcut(event, isMac)) return;
    event.preventDefault();
    // The browser would ask a single window and, once that has closed, leave the others open.
    if (isMac && isQuit(event)) quit();
  });
  afterPage('contextmenu', (event) => {
    event.preventDefault();
    if (isEditable(event)) showTextMenu(event, edit);
  });
  watchTextMenu();

  const openLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    const elsewhere = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!link?.href || event.button > 1 || (!elsewhere && !opensWindow(link))) return;
    event.preventDefault();
    openWindow(link.href);
  };
  afterPage('click', openLink);
  afterPage('auxclick', openLink);

  const refuseDrop = (event: DragEvent) => {
    const transfer = event.dataTransfer;
    if (!transfer || (isEditable(event) && !transfer.types.includes('Files'))) return;
    event.preventDefault();
    transfer.dropEffect = 'none';
  };
  afterPage('dragover', refuseDrop);
  afterPage('drop', refuseDrop);

  stopZoom();
}

/** Runs last of all listeners, and only when none of them took the event. */
function afterPage<K extends keyof WindowEventMap>(type: K, handle: (event: WindowEventMap[K]) => void): void {
  const last = (event: WindowEventMap[K]) => {
    if (!event.defaultPrevented) handle(event);
  };
  window.addEventListener(
    type,
    () => {
      window.removeEventListener(type, last);
      window.addEventListener(type, last);
    },
    { capture: true },
  );
}

function isEditable(event: Event): boolean {
  const [target] = event.composedPath();
  return (
    target instanceof HTMLInputElement ||
    target instanceof HTMLTextAreaElement ||
    (target instanceof HTMLElement && target.isContentEditable)
  );
}

const opensWindow = (link: HTMLAnchorElement) => link.target !== '' && !/^_(self|top|parent)$/i.test(link.target);

const EDITING = /^([acvxzy ]|Arrow.*|Home|End|Backspace|Delete|Enter|Control|Shift|Alt|Meta)$/i;
const EDITING_WITH_SHIFT = /^([vz]|Arrow.*|Home|End|Backspace|Enter|Control|Shift|Alt|Meta)$/i;
/** Hide and minimise belong to the system there. */
const MAC_SYSTEM = /^[hm]$/i;
/** With Option and Command they open the browser's tools. */
const MAC_TOOLS = /^Key[CIJU]$/;
/** What the browser keeps of pages. It would open a window with that. */
const isMacHistory = ({ key, shiftKey }: KeyboardEvent) => /^y$/i.test(key) || (key === 'Backspace' && shiftKey);

const isQuit = ({ key, metaKey, shiftKey, repeat }: KeyboardEvent) =>
  key.toLowerCase() === 'q' && metaKey && !shiftKey && !repeat;

/** Whether the browser would do something of its own that has nothing to do with editing text. */
export function isBrowserShortcut(event: KeyboardEvent, isMac: boolean): boolean {
  const { key, shiftKey, altKey } = event;
  const command = isMac ? event.metaKey : event.ctrlKey;
  // Both together belong to the system: with F they fill the screen.
  if (isMac && command && event.ctrlKey) return false;
  // On keyboards without a menu key, Shift and F10 open the page's menus.
  if (/^F\d+$/.test(key)) return !(key === 'F4' && altKey) && !(key === 'F10' && shiftKey);
  if (key === 'Escape') return shiftKey;
  // Brings an enlarged page back to its size.
  if (command && key === '0') return false;
  // Both together type characters on many keyboards.
  if (command && altKey) return isMac && MAC_TOOLS.test(event.code);
  if (isMac && command && isMacHistory(event)) return true;
  if (command) return !(shiftKey ? EDITING_WITH_SHIFT : EDITING).test(key) && !(isMac && MAC_SYSTEM.test(key));
  return altKey && !isMac && /^([a-z]|Arrow(Left|Right)|Home)$/i.test(key);
}

/**
 * The wheel zooms the page while Control is held. A listener that may cancel the wheel makes scrolling wait for the
 * page. So it is there only while Control is held, and while another window has the keys, when nobody can tell.
 */
function stopZoom(): void {
  let isOn = false;
  const look = (event?: KeyboardEvent | MouseEvent) => {
    const mayBeHeld = !event || event.ctrlKey || !document.hasFocus();
    if (mayBeHeld === isOn) return;
    isOn = mayBeHeld;
    if (isOn) window.addEventListener('wheel', cancel, { passive: false });
    else window.removeEventListener('wheel', cancel);
  };
  const cancel = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault();
    else look(event);
  };
  for (const type of ['keydown', 'keyup', 'pointermove', 'pointerdown'] as const) {
    window.addEventListener(type, look, { capture: true, passive: true });
  }
  window.addEventListener('blur', () => look());
  look();
}
