import { EditorView } from '@codemirror/view';
import { useEffect, useRef } from 'react';
import type { BookNote, EntityTerm } from '#shared/records/book';
import type { ExpansionSyntaxOptions } from '#shared/records/expansion';
import type { EditorFeaturePlugin } from '../feature-plugin';
import { entityHighlightExtension } from './entity-highlight';
import { EntityHoverCard, useEditorHoverCard } from './hover-card';
import { entityHintClickExtension, type OpenNote, wikiLinkClickExtension } from './note-clicks';
import { wikiLinkCompletionExtension } from './wiki-link-completion';

interface EntityLinksOptions {
  view: EditorView | null;
  /** Whether mentions are marked; links work in any case. */
  enabled: boolean;
  /** Of the edited document. */
  relPath: string;
  expansion: ExpansionSyntaxOptions;
  notes: readonly BookNote[];
  entities: readonly EntityTerm[];
  onOpenLinkedNote: OpenNote;
}

/** Ties a text to the notes of its book: mentions are marked, links completed and opened, and both show a card. */
export function useEntityLinksFeature(options: EntityLinksOptions): EditorFeaturePlugin {
  const { view, enabled, entities } = options;
  // The extensions outlive many renderings and read what holds when something happens.
  const latest = useRef(options);
  latest.current = options;
  const getNotes = () => latest.current.notes;
  const hoverCard = useEditorHoverCard(getNotes);

  const openNote: OpenNote = (relPath, splitRight) => {
    hoverCard.close();
    latest.current.onOpenLinkedNote(relPath, splitRight);
  };

  // Marks look for new names at each update of the view.
  useEffect(() => {
    if (enabled && entities) view?.dispatch({});
  }, [view, enabled, entities]);

  return {
    id: 'entity-links',
    editorExtensions: () => {
      const getSelfRelPath = () => latest.current.relPath;
      return [
        entityHighlightExtension({
          enabled,
          getSelfRelPath,
          getEntities: () => latest.current.entities,
          expansionOptions: options.expansion,
        }),
        entityHintClickExtension({ getSelfRelPath, onOpenNote: openNote }),
        wikiLinkCompletionExtension(getNotes),
        wikiLinkClickExtension({ getNotes, onOpenLink: openNote }),
        EditorView.domEventObservers({
          mousemove: ({ target, buttons }) => hoverCard.hover(buttons === 0 ? target : null),
          mouseleave: () => hoverCard.hover(null),
          // It would cover the lines that are being written.
          keydown: hoverCard.close,
        }),
      ];
    },
    overlaySlot: hoverCard.card && (
      <EntityHoverCard
        key="entity-links"
        card={hoverCard.card}
        onMouseEnterCard={hoverCard.keep}
        onMouseLeaveCard={hoverCard.leave}
        onOpenNote={openNote}
        onClose={hoverCard.close}
      />
    ),
  };
}
