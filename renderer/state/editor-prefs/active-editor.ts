/** What commands outside the editor may ask of the one that has the focus. */
export interface ActiveEditorHandlers {
  jumpToNextExpansion(): void;
  copyPureManuscript(): void;
}

let active: { handlers: ActiveEditorHandlers; owner: unknown } | null = null;

/** Null takes the handlers back, unless another owner has put its own there meanwhile. */
export function registerActiveEditorHandlers(handlers: ActiveEditorHandlers | null, ownerToken?: unknown): void {
  if (handlers) active = { handlers, owner: ownerToken };
  else if (ownerToken === undefined || ownerToken === active?.owner) active = null;
}

export const getActiveEditorHandlers = (): ActiveEditorHandlers | null => active?.handlers ?? null;
