import { useOverlayStore } from '../state/overlay-store';

let region: HTMLElement | undefined;

/** Lets a screen reader say this when it has finished its sentence. Nothing appears on the page. */
export function announce(text: string): void {
  const page: Document & { ariaNotify?(text: string): void } = document;
  if (page.ariaNotify) {
    page.ariaNotify(text);
    return;
  }
  // Older browsers only read what changes in an element that is marked for it.
  region ??= document.body.appendChild(document.createElement('p'));
  region.role = 'status';
  region.className = 'only-heard';
  region.textContent = text;
}

/** For a save that the writer has asked for. What is saved after a pause in writing goes without a word. */
export async function announceSave(saving: Promise<boolean>): Promise<void> {
  const isSaved = await saving;
  announce(isSaved ? '已保存' : '未能保存');
  // Who has closed the message about that asks why.
  if (!isSaved) useOverlayStore.setState({ closedRefusals: [] });
}
