/*
 * Draws a confirmation with the guardrails and one checkbox, and hands the chosen scope to its
 * owner. It changes no permission itself: confirming runs `onConfirm` through `choose`, and while
 * `busy` is set the cancel button and the checkbox are disabled. Closing is up to the owner too,
 * which stops rendering the modal.
 */
import './manuscript-permission.css';
import { useState } from 'react';
import { PencilSimpleLine } from '#icon/PencilSimpleLine';
import { Warning } from '#icon/Warning';
import { BusyButton } from '../../controls/busy-button';
import { ModalShell } from '../../controls/dialogs/modal-shell';
import { useOneChoice } from '../../controls/dialogs/one-choice';
import { MinimalCheck } from '../../controls/fields/switches';

interface ManuscriptPermissionModalProps {
  /**
   * May be empty; a general wording then takes its place in the subtitle and in the label of the
   * checkbox.
   */
  bookTitle: string;
  /**
   * Called for a cancel, by the button or the shell. After a confirmation the modal doesn't call
   * it, since only the owner knows whether the permission was really given.
   */
  onClose(): void;
  /** Resolves when the back end has answered. */
  onConfirm(scope: 'session' | 'book'): Promise<void>;
}

/** Asks whether the assistant may write chapters. */
export function ManuscriptPermissionModal({ bookTitle, onClose, onConfirm }: ManuscriptPermissionModalProps) {
  // Starts with the narrower scope. The owner mounts the modal anew for each question, so a tick
  // from a cancelled one isn't carried over.
  const [isForBook, setForBook] = useState(false);
  const { busy, choose } = useOneChoice<'confirm'>();
  const title = bookTitle || '当前作品';
  return (
    <ModalShell
      open
      size="sm"
      icon={<PencilSimpleLine className="icon is-warning" />}
      title="开启创作助手编辑正文权限"
      subtitle={`授权作品：《${title}》`}
      onClose={onClose}
      footer={
        <>
          <button type="button" className="button" data-autofocus disabled={busy !== null} onClick={onClose}>
            取消
          </button>
          <BusyButton
            className="button is-warning"
            busy={busy !== null}
            icon={PencilSimpleLine}
            onClick={() => choose('confirm', () => onConfirm(isForBook ? 'book' : 'session'))}
          >
            {busy ? '正在开启…' : '确认开启编辑正文'}
          </BusyButton>
        </>
      }
    >
      <p className="banner is-warning" role="alert">
        <Warning className="icon" />
        <span>开启后，创作助手可直接改写或新建正文目录章节，并始终受以下 3 条安全护栏约束：</span>
      </p>
      <ol className="guardrails">
        <li>
          仅允许经受控工具局部润色、修补或新建 <code>正文/</code> 章节，<strong>严禁删除章节文件</strong>；
        </li>
        <li>
          每次改写已有章节前自动在「历史快照（时光机）」记录 <code>AI 改稿前备份</code> 并生成对话内一键撤回 Diff 卡片；
        </li>
        <li>发送消息前会自动保存未落盘的章节修改避免冲突；</li>
      </ol>
      <div className="scope">
        <span>默认仅本次会话生效（新建会话或重启自动回到正文只读）</span>
        <MinimalCheck
          checked={isForBook}
          disabled={busy !== null}
          label={`为《${title}》长期记住开启状态`}
          onChange={setForBook}
        />
      </div>
    </ModalShell>
  );
}
