import { AGENTS_FILENAME } from '#shared/book-folder';
import type { AssistantMessage, BookRuntimeState, FileChange } from '#shared/records/assistant';
import type { ReferenceSearchResult } from '#shared/records/reference';
import { cutText } from '#shared/text/cut';
import type { VaultBookAdapter } from '../../book';
import type { WriteSnapshot } from '../../files';
import type { BookEntry } from '../entry';
import type { AssistantServices } from '../given';
import { NEW_THREAD_TITLE, oneLine } from '../threads';
import { executeBookMcpTool, type ToolExecutionContext } from '../tools';
import { newMessage } from '../turn/messages';
import { type CompactionServices, compactAssistantThread } from './compaction';

/** What commands get of the service. While one runs, its book counts as busy. */
interface CommandServices extends CompactionServices {
  toolContext(): ToolExecutionContext;
  skills: AssistantServices['skills'];
  /** Leaves the present thread as it is, and tells the window. */
  newThread(): Promise<BookRuntimeState>;
}

interface Command {
  services: CommandServices;
  entry: BookEntry;
  /** The text behind the command, on one line. */
  argument: string;
  /** The whole message. */
  text: string;
}

/**
 * Answers a message that is a command. Returns null when it is none; then the message goes to the model. Rejects with
 * what the writer shall know when the command fails.
 */
export async function handleAssistantSlashCommand(
  services: CommandServices,
  entry: BookEntry,
  text: string,
): Promise<BookRuntimeState | null> {
  const [name = '', ...words] = text.split(/\s+/);
  const run = COMMANDS.get(name.toLowerCase());
  if (!run) return null;
  const result = await run({ services, entry, argument: words.join(' ').trim(), text });
  if (!Array.isArray(result)) return result;
  entry.store.getActiveThread().messages.push(...result);
  entry.store.saveThread();
  return services.tellEnd();
}

/** Returns either messages for the thread, or the state when the command has told the window itself. */
type Run = (command: Command) => Promise<AssistantMessage[] | BookRuntimeState> | AssistantMessage[];

const COMMANDS = new Map<string, Run>([
  ['/status', showStatus],
  ['/memory', showOrReplaceMemory],
  ['/log', showLog],
  ['/init', initialize],
  ['/search', searchReferences],
  ['/clear', startOver],
  ['/compact', ({ services, entry, argument }) => compactAssistantThread(services, entry, argument)],
]);

const notice = (text: string, fileChanges?: FileChange[]): AssistantMessage[] => [
  newMessage({ kind: 'system', role: 'system', text, ...(fileChanges && { fileChanges }) }),
];

function openBook({ adapter }: BookEntry, purpose: string): VaultBookAdapter {
  if (!adapter) throw new Error(`请先打开具体作品，再${purpose}。`);
  return adapter;
}

async function showStatus({ services, entry }: Command): Promise<AssistantMessage[]> {
  const state = await services.stateAfterwards();
  const skills = await services.skills.getEnabledSkillIds(entry.bookKey);
  return notice(
    [
      '当前状态：',
      `- 作品：《${entry.bookTitle}》`,
      `- 助手通道：${state.activeChannelLabel || state.resolvedHarness}`,
      `- 当前模型：${state.activeModel}`,
      `- 已启用技能包：${skills.length} 个`,
      `- 当前会话消息数：${state.activeThread.messages.length}`,
    ].join('\n'),
  );
}

function showOrReplaceMemory({ services, entry, argument }: Command): AssistantMessage[] {
  const adapter = openBook(entry, '查看或更新 AGENTS.md');
  if (!argument) return notice(`### AGENTS.md\n\n${adapter.readMemory()}`);
  const written = adapter.writeMaterialFile(AGENTS_FILENAME, argument);
  const change = services.recordCheckpoint(written, '通过 /memory 更新 AGENTS.md');
  return notice('已更新本书 AGENTS.md。', [change]);
}

function showLog({ entry }: Command): AssistantMessage[] {
  const { entries, text } = openBook(entry, '查看创作日志').readLog({ limitEntries: 5 });
  return notice(entries.length > 0 ? `### 最近创作日志\n\n${text}` : '当前创作日志为空。');
}

function initialize({ entry }: Command): AssistantMessage[] {
  const adapter = openBook(entry, '初始化创作工作区记忆');
  const { materials, chapters } = adapter.listWorkspaceFiles();
  if (!adapter.readBookFile(AGENTS_FILENAME).existed) adapter.writeMaterialFile(AGENTS_FILENAME, adapter.readMemory());
  return notice(
    `已检查《${entry.bookTitle}》工作区结构：现有设定文档 ${materials.length} 份、正文章节 ${chapters.length} 章，AGENTS.md 已就绪。`,
  );
}

async function searchReferences({ services, argument, text }: Command): Promise<AssistantMessage[]> {
  const query = argument || '核心设定';
  const search = { query, mode: 'local' };
  const result = await executeBookMcpTool(services.toolContext(), 'reference_search', search, services.signal);
  const referenceSearch = result as ReferenceSearchResult;
  const count = referenceSearch.hits.length;
  const summary =
    count > 0
      ? `参考书架检索「${query}」命中 ${count} 条结果（点击下方卡片可精读前后文并引用到对话）：`
      : referenceSearch.message;
  return [
    newMessage({ kind: 'chat', role: 'user', text }),
    newMessage({ kind: 'chat', role: 'assistant', text: summary, referenceSearch }),
  ];
}

/** Files what was talked about in the creation log, and begins a new thread. */
async function startOver({ services, entry }: Command): Promise<BookRuntimeState> {
  const { title, messages } = entry.store.getActiveThread();
  const isWorthKeeping = messages.some(({ kind }) => kind !== 'compact');
  let written: WriteSnapshot | undefined;
  if (entry.adapter && isWorthKeeping) {
    const asked = messages.filter(({ role }) => role === 'user').slice(-4);
    const content = asked.map(({ text }) => `- ${cutText(oneLine(text), 80)}`).join('\n');
    written = entry.adapter.appendLog({
      title: title === NEW_THREAD_TITLE ? '阶段讨论归档' : title,
      content: content || '- 归档当前对话并开启新线程。',
    }).snapshot;
  }
  const state = await services.newThread();
  // Recorded in the old thread, it would look like the work of an answer that got lost.
  if (written) services.recordCheckpoint(written, '通过 /clear 归档创作日志');
  return state;
}
