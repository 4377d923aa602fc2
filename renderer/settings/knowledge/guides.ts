/*
 * Keeps the guide texts of the connectors while they are read, edited and saved. Each entry pairs
 * the text last known to be stored with the one in the editor, and the two differ only while
 * something is unsaved. Every change of a text goes through `withGuide`, while saving also updates
 * the section's list and messages through the shared overview.
 */
import { useState } from 'react';
import type { KbConnectorOverview } from '#shared/records/connectors';
import { api, newestOnly } from '../../state/bridge';
import type { Overview } from './overview';

interface Guide {
  typed: string;
  stored: string;
}

interface Guides {
  openId: string | null;
  byId: Record<string, Guide>;
}

/**
 * Leaving out `typed`, or passing undefined, makes both texts equal, which marks the guide as
 * unchanged.
 */
const withGuide = (guides: Guides, id: string, stored: string, typed = stored): Guides => ({
  ...guides,
  byId: { ...guides.byId, [id]: { stored, typed } },
});

function isOpenOneChanged({ openId, byId }: Guides): boolean {
  const guide = byId[openId ?? ''];
  return guide !== undefined && guide.typed !== guide.stored;
}

/** The usage guides of the connectors. One at most is open. */
export function useGuides(connectors: Overview<KbConnectorOverview>, bookKey: string | null) {
  const [guides, setGuides] = useState<Guides>({ openId: null, byId: {} });
  const [isReading, setReading] = useState(false);
  const [savingId, setSavingId] = useState<string | null>(null);
  const [newestRead] = useState(newestOnly);
  const { openId, byId } = guides;

  const open = (id: string | null) => setGuides((now) => ({ ...now, openId: id }));

  return {
    openId,
    /** Typing waits for the stored text, which would replace what was typed. */
    isReading,
    savingId,
    textOf: (id: string) => byId[id]?.typed ?? '',

    type: (id: string, typed: string) => setGuides((now) => withGuide(now, id, now.byId[id]?.stored ?? '', typed)),

    close: (id: string) => setGuides((now) => (now.openId === id ? { ...now, openId: null } : now)),

    async toggle(id: string): Promise<void> {
      if (openId === id) return open(null);
      open(id);
      const isNewest = newestRead();
      setReading(true);
      const answer = await api.kbConnector.readProfile({ id });
      // If a second guide is opened before the first has answered, the first text is dropped and
      // `isReading` stays set until the second one arrives.
      if (!isNewest()) return;
      setReading(false);
      if (answer.ok) setGuides((now) => withGuide(now, id, answer.data.content));
    },

    /** Opens a guide that was just written, unless the writer is changing another: then it waits behind its button. */
    showNew: (id: string, text: string) =>
      setGuides((now) => (isOpenOneChanged(now) ? now : withGuide({ ...now, openId: id }, id, text))),

    async save(id: string, name: string): Promise<void> {
      const sent = byId[id]?.typed ?? '';
      setSavingId(id);
      connectors.setError('');
      const answer = await connectors.ask(api.kbConnector.saveProfile({ id, content: sent, bookKey }));
      setSavingId(null);
      if (!answer) return;
      connectors.show(answer.overview);
      setGuides((now) => {
        // If the typed text still equals what was sent, undefined is passed and the editor takes
        // over the stored content. Otherwise the longer text stays and counts as unsaved.
        const typed = now.byId[id]?.typed;
        // What was typed meanwhile stays.
        return withGuide(now, id, answer.content, typed === sent ? undefined : typed);
      });
      connectors.setStatus(`已保存「${name}」《调用指南》。`);
    },
  };
}
