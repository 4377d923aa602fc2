import type { NovelApi } from '#shared/bridge';
import type { DraftRecoveryEntry } from '#shared/records/drafts';
import type { WorkspaceSession, WorkspaceSnapshot } from '#shared/records/workspace';

/**
 * A back end in memory for tests of the window's stores. It keeps the rules that matter to them:
 * one workspace is open, requests that name another are refused, and a write on an outdated
 * version is a conflict. `hold` lets an answer wait, so that tests can play them in any order.
 */
export class FakeBackEnd {
  root: string | null = null;
  readonly drafts: DraftRecoveryEntry[] = [];
  readonly sessions: Record<string, WorkspaceSession> = {};
  readonly calls: [name: string, ...sent: unknown[]][] = [];
  failing = new Set<string>();
  readonly #gates = new Map<string, Promise<void>>();

  constructor(readonly workspaces: Record<string, Record<string, string>>) {}

  /** Requests of this name wait, before they have any effect, until the answered function is called. */
  hold(name: string): () => void {
    let release = () => {};
    this.#gates.set(name, new Promise((resolve) => (release = resolve)));
    return () => {
      this.#gates.delete(name);
      release();
    };
  }

  /** How often an operation was asked. */
  count(name: string): number {
    return this.calls.filter(([called]) => called === name).length;
  }

  readonly api = new Proxy({} as NovelApi, {
    get: (_, group: string) =>
      group === 'platform'
        ? 'linux'
        : new Proxy({}, { get: (_, operation: string) => this.#operation(`${group}.${operation}`) }),
  });

  #operation(name: string) {
    return async (...sent: never[]) => {
      this.calls.push([name, ...sent]);
      await this.#gates.get(name);
      const run = this.#operations[name] as ((...sent: never[]) => unknown) | undefined;
      try {
        if (this.failing.has(name)) throw new Error(`${name} 失败`);
        return { ok: true, data: run ? run(...sent) : null };
      } catch (error) {
        return { ok: false, error: (error as Error).message };
      }
    };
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

  readonly #operations: Record<string, unknown> = {
    'workspace.getSettings': () => ({ theme: 'harebloom', autoSaveEnabled: true }),
    'workspace.open': (root: string) => {
      if (!this.workspaces[root]) throw new Error(`找不到 ${root}`);
      this.root = root;
      return this.snapshot();
    },
    'workspace.close': () => {
      this.root = null;
      return null;
    },
    'workspace.refresh': () => this.snapshot(),
    'bookshelf.list': () => ({ books: [] }),
    'session.load': (root: string) => this.sessions[root] ?? null,
    'session.save': (session: WorkspaceSession) => {
      this.#check(session.workspaceRoot);
      this.sessions[session.workspaceRoot] = session;
      return session;
    },
    'drafts.listForWorkspace': (root: string) => this.drafts.filter((draft) => draft.workspaceRoot === root),
    'drafts.save': (draft: DraftRecoveryEntry) => {
      this.#check(draft.workspaceRoot);
      this.drafts.push(draft);
      return draft;
    },
    'drafts.clear': ({ workspaceRoot, relPath }: DraftRecoveryEntry) => {
      this.#check(workspaceRoot);
      const at = this.drafts.findIndex((draft) => draft.relPath === relPath);
      if (at >= 0) this.drafts.splice(at, 1);
      return { cleared: at >= 0 };
    },
    'file.read': (relPath: string, root?: string) => {
      this.#check(root);
      const content = this.#files[relPath];
      if (content === undefined) throw new Error(`找不到工作区文件: ${relPath}`);
      return { relPath, name: relPath, extension: '.md', content, contentHash: hash(content) };
    },
    'file.write': (sent: { relPath: string; content: string; expectedHash?: string; workspaceRoot?: string }) => {
      this.#check(sent.workspaceRoot);
      const onDisk = this.#files[sent.relPath];
      if (sent.expectedHash && (onDisk === undefined || hash(onDisk) !== sent.expectedHash)) {
        throw new Error('CONFLICT: 文件已在其他窗口或外部被修改，请刷新后再保存');
      }
      this.#files[sent.relPath] = sent.content;
      return { relPath: sent.relPath, contentHash: hash(sent.content) };
    },
    'file.rename': ({ relPath, newName }: { relPath: string; newName: string }) => {
      const newRelPath = relPath.slice(0, relPath.lastIndexOf('/') + 1) + newName;
      for (const path of Object.keys(this.#files)) {
        if (path !== relPath && !path.startsWith(`${relPath}/`)) continue;
        this.#files[newRelPath + path.slice(relPath.length)] = this.#files[path]!;
        delete this.#files[path];
      }
      return { oldRelPath: relPath, newRelPath, scaffolded: false, snapshot: this.snapshot() };
    },
  };
}

const hash = (content: string) => `#${content}`;
