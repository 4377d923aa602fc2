/*
 * Draws one entry of the conversation, in a form chosen by its kind and then by its role. The
 * forms share the cards for changed files and the row of citations. The order of elements inside
 * an entry matters beyond its looks: newestPlace searches the last entry for text that stands
 * before such cards, to decide how far the list scrolls.
 */
import { memo } from 'react';
import { Archive } from '#icon/Archive';
import { At } from '#icon/At';
import { Check } from '#icon/Check';
import { Copy } from '#icon/Copy';
import { Info } from '#icon/Info';
import { Quotes } from '#icon/Quotes';
import type { AssistantMessage } from '#shared/records/assistant';
import { IconButton } from '../../controls/icon-button';
import { MarkdownText } from '../../controls/markdown/markdown';
import { TimeAgo } from '../../controls/time-ago';
import { FileChangeDiffCard } from '../cards/file-change-diff-card';
import { ThinkingBlock } from '../cards/thinking-block';
import { Citations } from './citations';
import { Handoff } from './handoff';
import { useLater } from './later';
import { ReferenceHits } from './reference-hits';

interface MessageProps {
  /**
   * The memo compares props by identity, so a message that changes must come as a new object.
   */
  message: AssistantMessage;
  /** An answer is being written, so no change of a file can be taken back. */
  busy: boolean;
  /** What the assistant is doing now. Given when this message is the answer that is being written. */
  activity?: string;
  /** It is at the end of the conversation, where it is seen at once. */
  isRecent: boolean;
  isCopied: boolean;
  /**
   * Has to stay the same function between renders, or the memo would draw every entry again.
   */
  onCopy(messageId: string, text: string): void;
}

/** One entry of the conversation. */
export const Message = memo(function Message(props: MessageProps) {
  // The kind goes before the role: a handoff is drawn as one whatever its role. The role only
  // divides what is left, and whatever is not from the user becomes a reply.
  const { kind, role } = props.message;
  if (kind === 'compact') return <Compacted {...props} />;
  if (kind === 'handoff') return <Handoff message={props.message} />;
  if (kind === 'system') return <Notice {...props} />;
  return role === 'user' ? <Question {...props} /> : <Reply {...props} />;
});

/**
 * Gives nothing when the message has no changes. The busy flag is passed on to each card.
 */
const Changes = ({ message: { fileChanges = [] }, busy }: Pick<MessageProps, 'message' | 'busy'>) =>
  fileChanges.map((change) => <FileChangeDiffCard key={change.changeId} change={change} busy={busy} />);

/**
 * Keeps the citations of the messages it replaced in view, under a label of their own.
 */
function Compacted(props: MessageProps) {
  const { text, createdAt, kbCitations } = props.message;
  return (
    <section className="record">
      <header>
        <Archive className="icon" />
        <b>上下文已压缩归档</b>
        <small>
          <TimeAgo of={createdAt} />
        </small>
      </header>
      <p>{text}</p>
      <Changes {...props} />
      <Citations of={kbCitations} label="历史知识库引用：" name="压缩保留的知识库引用" />
    </section>
  );
}

/**
 * The text stands in a pre element, so its line breaks and runs of blanks are kept.
 */
function Notice(props: MessageProps) {
  const { text, createdAt } = props.message;
  return (
    <section className="record">
      <header>
        <Info className="icon" />
        <b>系统状态</b>
        <small>
          <TimeAgo of={createdAt} />
        </small>
      </header>
      <pre>{text}</pre>
      <Changes {...props} />
    </section>
  );
}

function Question({ message: { text, mentions = [], attachments = [] } }: MessageProps) {
  // The class of this element is what newestPlace looks for to begin the view with the question.
  return (
    <article className="ask" aria-label="我的提问">
      {mentions.length + attachments.length > 0 && (
        <p className="ask-with">
          {mentions.map((mention) => (
            <span key={mention} className="chip is-small" title={mention}>
              <At className="icon" />
              <span className="cut is-path">
                <bdi>@{mention}</bdi>
              </span>
            </span>
          ))}
          {attachments.map(({ filePath, startLine, endLine }) => (
            <span key={`${filePath}:${startLine}-${endLine}`} className="chip is-small" title={filePath}>
              <Quotes className="icon" />
              <span className="cut">{filePath.split('/').at(-1)}</span>:L{startLine}-{endLine}
            </span>
          ))}
        </p>
      )}
      <p>{text}</p>
    </article>
  );
}

function Reply(props: MessageProps) {
  const { message, activity, isCopied, onCopy } = props;
  // An empty activity still counts as streaming; only a missing one means that the reply is
  // finished. Citations and the footer wait for that.
  const streaming = activity !== undefined;
  // A long conversation takes a second to parse.
  const isParsed = useLater(props.isRecent);
  // Until useLater gives its turn to an older reply, the raw text stands in a plain paragraph, so
  // it can be read before it is parsed.
  const { text, thought = '', toolSteps = [], referenceSearch, kbCitations } = message;
  return (
    <article className="reply" aria-label="助手回复">
      {(streaming || thought.trim() || toolSteps.length > 0) && (
        <ThinkingBlock thought={thought} steps={toolSteps} activity={activity} streaming={streaming} />
      )}
      {text && (isParsed ? <MarkdownText content={text} streaming={streaming} /> : <p className="markdown">{text}</p>)}
      <ReferenceHits hits={referenceSearch?.hits} />
      <Changes {...props} />
      {!streaming && (
        <>
          <Citations of={kbCitations} label="参考来源：" name="知识库参考来源" withParagraphs />
          <footer className="reply-foot">
            {text && (
              <IconButton
                icon={isCopied ? Check : Copy}
                title={isCopied ? '已复制' : '复制回复'}
                onClick={() => onCopy(message.id, text)}
              />
            )}
            <TimeAgo of={message.createdAt} />
          </footer>
        </>
      )}
    </article>
  );
}
