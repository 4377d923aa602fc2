import './composer.css';
import { type RefObject, useRef, useState } from 'react';
import { activeBook, useWorkspaceStore } from '../../state/workspace-store';
import { submitDraft } from '../sending/submit';
import { ComposerContextRow } from './context-row';
import { HandoffNotice } from './handoff-notice';
import { MessageField } from './message-field';
import { AttachmentChips, QuickActions } from './sent-along';
import { ComposerTargetControlsBar } from './target-bar';

/**
 * Where the writer asks. The draft and its excerpts lie in a store; what is kept here is forgotten when another panel
 * takes the dock. Each part reads only what it shows, so that a key in the message draws nothing but the message.
 */
export function AssistantComposer({ field }: { field: RefObject<HTMLTextAreaElement | null> }) {
  const [includeActiveDoc, setIncludeActiveDoc] = useState(true);
  /** Resolves when an input method has chosen the word that it began last. */
  const composition = useRef<Promise<unknown>>(null);
  const book = useWorkspaceStore(activeBook);

  const submit = () => void submitDraft({ includeActiveDoc, untilComposed: () => composition.current });

  return (
    <>
      <HandoffNotice />
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: whoever uses the keyboard stays at the button. */}
      <section
        className="composer"
        aria-label="提问"
        onClick={({ target, currentTarget, detail, nativeEvent }) => {
          const pressed = target as Element;
          // A button may have gone with its press.
          const isInside = nativeEvent.composedPath().includes(currentTarget);
          const isDone =
            pressed.closest('[role=option]:not([aria-disabled=true])') ??
            (isInside && !pressed.closest('[aria-haspopup], input'));
          // A pointer is followed by the question, whose blanks would press a button again.
          if (detail > 0 && isDone) field.current?.focus();
        }}
        onCompositionStart={({ target }) => {
          // A field that is removed during a composition sends only `blur`.
          composition.current = new Promise((end) => {
            for (const event of ['compositionend', 'blur']) target.addEventListener(event, end, { once: true });
          });
        }}
      >
        <ComposerContextRow key={book?.bookRoot} book={book} />
        <AttachmentChips includeActiveDoc={includeActiveDoc} onIncludeActiveDoc={setIncludeActiveDoc} />
        <QuickActions onApplied={() => field.current?.focus()} />
        <MessageField ref={field} book={book} onSubmit={submit} />
        <ComposerTargetControlsBar onSubmit={submit} />
      </section>
    </>
  );
}
