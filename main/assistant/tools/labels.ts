/*
 * Turns the name and arguments of a tool call into a short Chinese label and, where there is one,
 * the path of the file concerned. A table holds either a fixed label or a function of the
 * arguments for each tool. The arguments come from a model and may be missing or of a wrong type,
 * so the helpers at the end reduce them to text and leave out what they can't use.
 */
import {
  AGENTS_FILENAME,
  BOARD_CONFIG_FILENAME,
  BOOK_CONFIG_DIR,
  CARDS_CONFIG_FILENAME,
  CREATION_LOG_FILENAME,
  MANUSCRIPT_DIR_NAME,
} from '#shared/book-folder';
import { cutText } from '#shared/text/cut';
import { type Args, textOf } from './arguments';

/** What the writer sees of a tool call. */
interface ToolDisplayMeta {
  label: string;
  /** The file that the call is about. It may be empty. */
  targetPath?: string;
}

const BOARD = `${BOOK_CONFIG_DIR}/${BOARD_CONFIG_FILENAME}`;
const CARDS = `${BOOK_CONFIG_DIR}/${CARDS_CONFIG_FILENAME}`;

/** Also takes the bare name, for the title of a tool. */
export function getToolDisplayMeta(name: string, args: Args = {}): ToolDisplayMeta {
  // A plain lookup would find inherited members for a name like "toString". An unknown name is
  // shown as it stands.
  const describe = Object.hasOwn(TOOLS, name) ? TOOLS[name]! : name;
  return typeof describe === 'string' ? { label: describe } : describe(args);
}

/**
 * `on` is called while this table is built, which works because function declarations are hoisted.
 * The arrow helpers below are constants, so they may be used only inside functions that run later.
 * The two paths above must stay ahead of the table.
 */
const TOOLS: Record<string, string | ((args: Args) => ToolDisplayMeta)> = {
  book_list_files: '浏览作品目录',
  book_read_file: ({ path }) => ({ label: '读取作品文件', targetPath: slashed(path) }),
  book_write_file: ({ path }) => ({ label: `写入${placeOf(path)}`, targetPath: slashed(path) }),
  book_patch_file: ({ path }) => ({ label: `修补${placeOf(path)}`, targetPath: slashed(path) }),
  // A blank `filePath` counts as none: skill "a" with " " gives "a/SKILL.md". Without a skill
  // there is no path at all.
  skill_read: ({ skillId, filePath }) => ({
    label: withDetail('查阅技能手册', skillId),
    ...(isGiven(skillId) && { targetPath: `${skillId}/${(isGiven(filePath) && filePath.trim()) || 'SKILL.md'}` }),
  }),
  memory_read: on(AGENTS_FILENAME, `读取 ${AGENTS_FILENAME}`),
  memory_write: on(AGENTS_FILENAME, `更新 ${AGENTS_FILENAME}`),
  log_read: on(CREATION_LOG_FILENAME, `读取 ${CREATION_LOG_FILENAME}`),
  // The cut may come out shorter than 18: after 17 characters, one that needs two code units is
  // dropped whole.
  log_append: ({ title }) => ({ label: withDetail('追加创作日志', title, 18), targetPath: CREATION_LOG_FILENAME }),
  board_read: on(BOARD, '读取故事看板'),
  board_write: on(BOARD, '写入故事看板'),
  board_patch: on(BOARD, '更新故事看板'),
  card_list: on(CARDS, '浏览卡片盒'),
  card_read: on(CARDS, '读取卡片详情'),
  card_create: ({ title }) => ({ label: withDetail('新建卡片', title, 16), targetPath: CARDS }),
  card_update: on(CARDS, '更新卡片内容'),
  card_delete: on(CARDS, '删除卡片'),
  reference_search: ({ query }) => ({ label: `检索参考书架：${start(query, 20)}` }),
  reference_result: '获取参考检索结果',
  // Without an id the trim removes the blank that would end the label.
  reference_card: ({ cardId }) => ({ label: `读取参考卡 ${textOf(cardId)}`.trim() }),
  reference_read: '核读参考原文',
  kb_list_tree: '浏览本地知识库目录',
  kb_search: ({ query }) => ({ label: `检索本地知识库：${start(query, 20)}` }),
  kb_read_doc: ({ docId }) => ({ label: `精读知识库文档 ${textOf(docId)}`.trim() }),
  kb_read_range: ({ docId }) => ({ label: `精读知识库段落 ${textOf(docId)}`.trim() }),
  kb_explore_dir: ({ subPath }) => ({ label: '浏览外部知识库目录', ...target(subPath) }),
  kb_grep_files: ({ query }) => ({ label: `检索外部库文本：${start(query, 18)}` }),
  kb_read_file_slice: ({ relPath }) => ({ label: '读取外部库文件片段', ...target(relPath) }),
  kb_sqlite_inspect: ({ relPath }) => ({ label: '探查外部 SQLite 结构', ...target(relPath) }),
  kb_sqlite_query: ({ relPath }) => ({ label: '只读查询外部 SQLite', ...target(relPath) }),
  kb_external_query: ({ toolName }) => ({ label: withDetail('查询外部知识库', toolName, 20) }),
  web_search: ({ query }) => ({ label: `联网搜索：${start(query, 20)}` }),
};

function on(targetPath: string, label: string) {
  return () => ({ label, targetPath });
}

const isGiven = (value: unknown): value is string => typeof value === 'string' && value !== '';
const start = (value: unknown, length: number) => cutText(textOf(value), length);
const slashed = (path: unknown) => textOf(path).replaceAll('\\', '/');
/**
 * Gives an object to spread, so that `targetPath` is absent, not empty, when no path was given.
 */
const target = (path: unknown) => (typeof path === 'string' ? { targetPath: slashed(path) } : {});
const withDetail = (label: string, detail: unknown, length = Number.POSITIVE_INFINITY) =>
  isGiven(detail) ? `${label}：${start(detail, length)}` : label;
/**
 * Slashes are unified first, so "正文\第1章.md" counts as a chapter, too. The slash after the folder's
 * name keeps out folders that merely begin with it.
 */
const placeOf = (path: unknown) => (slashed(path).startsWith(`${MANUSCRIPT_DIR_NAME}/`) ? '正文章节' : '设定文件');
