/** What the popup above the message offers, and what was typed to narrow it down. */
export interface Trigger {
  kind: 'slash' | 'mention';
  query: string;
}

interface SlashCommand {
  cmd: string;
  desc: string;
  needsArg: boolean;
}

/** The back end carries them out when the message is sent. */
const SLASH_COMMANDS: readonly SlashCommand[] = [
  { cmd: '/search', desc: '检索本地参考书架', needsArg: true },
  { cmd: '/compact', desc: '压缩当前会话并写入创作日志', needsArg: false },
  { cmd: '/clear', desc: '归档日志并开启新对话', needsArg: false },
  { cmd: '/status', desc: '查看当前通道、模型与本书状态', needsArg: false },
  { cmd: '/memory', desc: '查看或更新本书记忆', needsArg: false },
  { cmd: '/log', desc: '查看最近 5 条创作日志', needsArg: false },
  { cmd: '/init', desc: '检查并初始化本书记忆文件', needsArg: false },
];

/** Whether a message is a command. Questions may begin with "/", too. */
export const isCommand = (text: string) =>
  SLASH_COMMANDS.some(({ cmd }) => cmd === text.split(/\s/, 1)[0]!.toLowerCase());

export interface MentionCandidate {
  /** The path from the book's root. */
  relPath: string;
  title: string;
}

const MAX_MENTIONS = 12;

/** Finds out whether the writer is typing a command or naming a file. Input methods type "／" or "、", and "＠". */
export function triggerAt(text: string, caret: number): Trigger | null {
  const before = text.slice(0, caret);
  const start = before.trimStart().replace(/^[／、]/, '/');
  if (start.startsWith('/') && !/[ \n]/.test(start)) return { kind: 'slash', query: start };
  const named = MENTION.exec(before);
  return named && MAY_STAND_BEFORE.test(before.slice(0, named.index)) ? { kind: 'mention', query: named[1]! } : null;
}

/** Chinese is written without blanks. Behind a Latin letter the "@" belongs to an address. */
const MAY_STAND_BEFORE = /(?:^|\s)(?:[^\s@]*[\p{Script=Han}‘’“”\u2014-\u2026\u3001-\u303f\uff01-\uff60])?$/u;

/** An "@" and what was typed of a name behind it. */
const MENTION = /[@＠]([^\s@＠]*)$/;

/** Where the name that is being typed begins, with its "@"; -1 when there is none. */
export const mentionStart = (text: string, caret: number): number => text.slice(0, caret).search(MENTION);

const holds = (texts: string[], query: string) =>
  texts.some((text) => text.toLowerCase().includes(query.toLowerCase()));

export const slashCandidates = (query: string) => SLASH_COMMANDS.filter(({ cmd, desc }) => holds([cmd, desc], query));

export const mentionCandidates = (files: readonly MentionCandidate[], query: string) =>
  files.filter(({ relPath, title }) => holds([relPath, title], query)).slice(0, MAX_MENTIONS);
