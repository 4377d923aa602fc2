import './assistant-workspace.css';
import { type RefObject, useEffect, useRef } from 'react';
import { Snowflake } from '#icon/Snowflake';
import { WarningCircle } from '#icon/WarningCircle';
import { X } from '#icon/X';
import { GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import { IconButton } from '../controls/icon-button';
import { Loading } from '../controls/loading';
import { useAssistantStore } from '../state/assistant-store';
import { useSettingsStore } from '../state/settings-store';
import { activeBook, useWorkspaceStore } from '../state/workspace-store';
import { AssistantComposer } from './composer/assistant-composer';
import { ThreadBar } from './thread-bar';
import { MessageTimeline } from './timeline/message-timeline';
import { useShownRuntime } from './timeline/shown-runtime';

/** The writer's conversations with the assistant about the open book. */
export function AssistantWorkspace() {
  const book = useWorkspaceStore(activeBook);
  const message = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    void useAssistantStore
      .getState()
      .syncBookScope(
        book
          ? { bookId: book.id, bookRoot: book.bookRoot, bookTitle: book.title }
          : { bookId: GLOBAL_BOOK_KEY, bookRoot: null, bookTitle: '通用创作助手' },
      );
  }, [book]);
  return (
    <>
      <ThreadBar />
      <Banners />
      <Conversation message={message} />
      <AssistantComposer field={message} />
    </>
  );
}

function Banners() {
  const isFrozen = useAssistantStore((state) => state.runtime?.pendingScopeSync);
  const error = useAssistantStore((state) => state.errorMessage);
  return (
    <>
      {isFrozen && (
        <p className="banner" role="status">
          <Snowflake className="icon" />
          <span>回复生成中，已冻结切书上下文以防止串书；完成后将自动同步到新作品。</span>
        </p>
      )}
      {error && (
        <p className="banner is-error" role="alert">
          <WarningCircle className="icon" />
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled with the keyboard. */}
          <span className="cut" title={error} tabIndex={0}>
            {error}
          </span>
          {/* A connection that lacks its key or model says where to give them. */}
          {/请在「?设置/.test(error) && (
            <button
              type="button"
              className="button is-small"
              onClick={() => {
                // What it says is probably no longer true when the writer comes back.
                useAssistantStore.getState().clearError();
                void useSettingsStore.getState().openModal('providers');
              }}
            >
              去配置
            </button>
          )}
          <IconButton icon={X} title="关闭助手错误提示" onClick={useAssistantStore.getState().clearError} />
        </p>
      )}
    </>
  );
}

function Conversation({ message }: { message: RefObject<HTMLTextAreaElement | null> }) {
  const runtime = useShownRuntime();
  if (!runtime) return <Loading>正在初始化创作助手…</Loading>;
  return (
    <MessageTimeline
      runtime={runtime}
      onSelectStarterPrompt={(text) => {
        // Typed over what is there, so that the writer can undo it.
        message.current!.focus();
        message.current!.select();
        document.execCommand('insertText', false, text);
      }}
      onRespondPermission={useAssistantStore.getState().respondPermission}
    />
  );
}
