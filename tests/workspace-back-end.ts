import type { DraftRecoveryEntry } from '../shared/records/drafts';
import type { AppSettings } from '../shared/records/settings';
import type { WorkspaceSession, WorkspaceSnapshot } from '../shared/records/workspace';
import { applyRenamedPairsToPath } from '../shared/renames';
import { type Back, HeldBridge } from './held-bridge';

/**
 * A back end in memory for tests of the window's stores. It keeps the rules that matter to them:
 * one workspace is open, requests that name another are refused, and a write on an outdated
 * version is a conflict.
 */
export class FakeBackEnd extends HeldBridge {
  root: string | null = null;
  readonly drafts: DraftRecoveryEntry[] = [];
  readonly sessions: Record<string, WorkspaceSession> = {};
  /** Tests can name it by the text. */
  hash = (content: string) => `#${content}`;

  constructor(readonly workspaces: Record<string, Record<string, string>>) {
    super();
    Object.assign(this.back, this.#operations);
  }

  get #files(): Record<string, string> {
    return this.workspaces[this.root!]!;
  }

  #check(workspaceRoot?: string): void {
    if (!this.root || (workspaceRoot && workspaceRoot !== this.root)) throw new Error('工作区已切换，请求已过期');
  }

  snapshot(): WorkspaceSnapshot | null {
    if (!this.root) return null;
    const name = this.root.slice(this.root.lastIndexOf('/') + 1);
    return {
      workspaceRoot: this.root,
      workspaceName: name,
      mode: 'single-book',
      books: [{ id: '.', title: name, bookRoot: this.root, workspaceMode: 'single-book' }],
      tree: Object.keys(this.#files).map((relPath) => ({
        id: relPath,
        name: relPath.slice(relPath.lastIndexOf('/') + 1),
        relPath,
        kind: 'file',
        extension: '.md',
      })),
    };
  }

  readonly #operations: Back = {
    'workspace:getSettings': () => ({ theme: 'harebloom', autoSaveEnabled: true }) as AppSettings,
    'workspace:open': (root) => {
      if (!root || !this.workspaces[root]) throw new Error(`找不到 ${root}`);
      this.root = root;
      return this.snapshot();
    },
    'workspace:close': () => {
      this.root = null;
      return null;
    },
    'workspace:refresh': () => this.snapshot(),
    'bookshelf:list': () => ({ primaryVaultPath: null, primaryVaultName: null, books: [] }),
    'session:load': (root) => this.sessions[root!] ?? null,
    'session:save': (session) => {
      this.#check(session.workspaceRoot);
      const saved = { ...session, workspaceRoot: this.root!, updatedAt: '' };
      this.sessions[this.root!] = saved;
      return saved;
    },
    'drafts:listForWorkspace': (root) =>
      structuredClone(
        this.drafts.filter(
          ({ workspaceRoot, relPath, content }) =>
            workspaceRoot === root && content !== this.workspaces[workspaceRoot]?.[relPath],
        ),
      ),
    'drafts:save': (draft) => {
      this.#check(draft.workspaceRoot);
      const entry = { ...draft, workspaceRoot: draft.workspaceRoot ?? this.root!, updatedAt: '' };
      const known = this.drafts.findIndex(({ id }) => id === draft.id);
      this.drafts.splice(known < 0 ? this.drafts.length : known, 1, entry);
      return entry;
    },
    'drafts:clear': ({ id }) => {
      const at = this.drafts.findIndex((draft) => draft.id === id);
      if (at >= 0) this.drafts.splice(at, 1);
      return { cleared: at >= 0 };
    },
    'drafts:take': ({ id, newId }) => {
      const draft = this.drafts.find((draft) => draft.id === id);
      if (draft) this.#operations['drafts:clear']!({ id: newId });
      if (draft) draft.id = newId;
      return { taken: draft !== undefined };
    },
    'file:read': (sent) => {
      const { relPath, workspaceRoot } = typeof sent === 'string' ? { relPath: sent } : sent;
      this.#check(workspaceRoot);
      const content = this.#files[relPath];
      if (content === undefined) {
        throw Object.assign(new Error(`找不到工作区文件: ${relPath}`), { code: 'FILE_NOT_FOUND' });
      }
      const file = { relPath, name: relPath, extension: '.md' as const, mtimeMs: 0, size: content.length };
      return { ...file, workspaceRoot: this.root!, content, contentHash: this.hash(content) };
    },
    'file:create': ({ relPath, content = '', workspaceRoot }) => {
      this.#check(workspaceRoot);
      if (relPath in this.#files) throw new Error(`文件已存在: ${relPath}`);
      this.#files[relPath] = content;
      return { relPath, snapshot: this.snapshot()! };
    },
    'file:write': ({ relPath, content, expectedHash, mustBeNew, workspaceRoot, draftId }) => {
      this.#check(workspaceRoot);
      const onDisk = this.#files[relPath];
      const isOther = expectedHash !== undefined && (onDisk === undefined || this.hash(onDisk) !== expectedHash);
      if (isOther || (mustBeNew && onDisk !== undefined)) {
        const refusal = new Error('CONFLICT: 文件已在其他窗口或外部被修改，请刷新后再保存');
        throw Object.assign(refusal, { code: 'CONFLICT' });
      }
      this.#files[relPath] = content;
      if (draftId) this.#operations['drafts:clear']!({ id: draftId });
      return { relPath, contentHash: this.hash(content), mtimeMs: 0, size: content.length };
    },
    'file:delete': (sent) => {
      const { relPath, workspaceRoot } = typeof sent === 'string' ? { relPath: sent } : sent;
      this.#check(workspaceRoot);
      if (!(relPath in this.#files)) throw new Error(`找不到待删除条目: ${relPath}`);
      delete this.#files[relPath];
      const gone = this.drafts.filter((draft) => draft.workspaceRoot === this.root && draft.relPath === relPath);
      for (const { id } of gone) this.#operations['drafts:clear']!({ id });
      return { relPath, snapshot: this.snapshot()! };
    },
    'file:rename': ({ relPath, newName, workspaceRoot }) => {
      this.#check(workspaceRoot);
      const newRelPath = relPath.slice(0, relPath.lastIndexOf('/') + 1) + newName;
      const files = Object.entries(this.#files);
      const follow = (path: string) => applyRenamedPairsToPath(path, [{ from: relPath, to: newRelPath }]);
      if (!files.some(([path]) => follow(path) !== path)) throw new Error(`找不到待重命名条目: ${relPath}`);
      if (newRelPath in this.#files) throw new Error(`目标名称已存在: ${newRelPath}`);
      this.workspaces[this.root!] = Object.fromEntries(files.map(([path, text]) => [follow(path), text]));
      for (const draft of this.drafts) if (draft.workspaceRoot === this.root) draft.relPath = follow(draft.relPath);
      return { oldRelPath: relPath, newRelPath, scaffolded: false, snapshot: this.snapshot()! };
    },
  };
}
