import { type ReactNode, useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { vi } from 'vitest';
import { createStore, useStore } from 'zustand';
import type { EditorPane } from '../renderer/editor/feature-plugin';
import type { PaneDocument } from '../renderer/editor/pane-document';
import type { PopoutDocument } from '../renderer/workbench/popout/popout-document';
import type { NovelApi } from '../shared/bridge';

/**
 * The pages of the main window and of a document's own one, without anything that is seen of them: their stores, which
 * documents they show, and how each editor keeps its text.
 */
interface Page {
  readonly app: Modules;
  /** The open editors. */
  readonly panes: Set<Pane>;
  /** Once the page was cut off from the back end, this only frees what it used. */
  close(): void;
}

export interface Pane {
  readonly document: PaneDocument;
  /** A passage comes under review, or leaves it. */
  review(isReviewing: boolean): void;
}

export type MainPage = Awaited<ReturnType<typeof openMainPage>>;
export type PopoutPage = Awaited<ReturnType<typeof openPopoutPage>>;

export async function openMainPage(novelApi: NovelApi) {
  const app = await loadModules(novelApi);
  const { handleWorkspaceChanged } = app.useWorkspaceStore.getState();
  novelApi.onWorkspaceChanged((events) => void handleWorkspaceChanged(events));
  return open(app, (page) => <Workbench page={page} />);
}

export async function openPopoutPage(novelApi: NovelApi, relPath: string) {
  const app = await loadModules(novelApi);
  const popout = app.createPopoutDocument(relPath);
  return { ...open(app, (page) => <Popout page={page} popout={popout} />), popout };
}

type Modules = Awaited<ReturnType<typeof loadModules>>;

/** Each page runs the program's modules anew, and asks the back end by itself. */
async function loadModules(novelApi: NovelApi) {
  vi.resetModules();
  vi.doMock('../renderer/state/bridge', async (original) => ({ ...(await original<object>()), api: novelApi }));
  return {
    ...(await import('../renderer/state/workspace-store')),
    ...(await import('../renderer/state/overlay-store')),
    ...(await import('../renderer/state/dock-tabs')),
    ...(await import('../renderer/editor/drafts-and-autosave')),
    ...(await import('../renderer/editor/pane-document')),
    ...(await import('../renderer/workbench/close-check')),
    ...(await import('../renderer/workbench/popout/popout-document')),
    ...(await import('../renderer/workbench/popout/popout-file-sync')),
  };
}

function open(app: Modules, content: (page: Page) => ReactNode): Page {
  const root = createRoot(document.createElement('div'));
  const page = { app, panes: new Set<Pane>(), close: () => root.unmount() };
  flushSync(() => root.render(content(page)));
  return page;
}

function Workbench({ page }: { page: Page }) {
  const { useWorkspaceStore, getWorkspaceEpoch } = page.app;
  const isOpen = useWorkspaceStore(({ snapshot }) => snapshot !== null);
  const opening = useWorkspaceStore(getWorkspaceEpoch);
  const beside = useWorkspaceStore((state) => state.beside);
  return (
    <>
      {isOpen && <Tabs key={opening} page={page} />}
      {Object.entries(beside).map(
        ([place, relPath]) => relPath && <StoredPane key={place} page={page} relPath={relPath} isSecondary />,
      )}
    </>
  );
}

function Tabs({ page }: { page: Page }) {
  const [dock] = useState(createDock);
  const panels = useStore(dock);
  useEffect(() => {
    page.app.setDockApi(dock.api);
    return () => page.app.setDockApi(null);
  }, [page, dock]);
  return panels.map(({ id, params }) => <StoredPane key={id} page={page} relPath={params.relPath} />);
}

function StoredPane({ page, relPath, isSecondary = false }: { page: Page; relPath: string; isSecondary?: boolean }) {
  const document = page.app.useStoredDocument(relPath);
  useEditor(page, { document, relPath, isSecondary, isStandalone: false });
  return null;
}

function Popout({ page, popout }: { page: Page; popout: PopoutDocument }) {
  page.app.usePopoutFileSync(popout);
  const relPath = useStore(popout, (state) => state.relPath);
  const [document] = useState(() => page.app.paneDocumentOf(popout));
  useEditor(page, { document, relPath, isSecondary: false, isStandalone: true });
  return null;
}

function useEditor(page: Page, pane: Pick<EditorPane, 'document' | 'relPath' | 'isSecondary' | 'isStandalone'>): void {
  const { document } = pane;
  const [hasExpSession, setReviewing] = useState(false);
  page.app.useEditorDraftAndAutoSave(pane as EditorPane, { hasExpSession, save: document.save });
  useEffect(() => {
    const shown = { document, review: (isReviewing: boolean) => flushSync(() => setReviewing(isReviewing)) };
    page.panes.add(shown);
    return () => void page.panes.delete(shown);
  }, [page, document]);
}

interface Panel {
  id: string;
  params: { relPath: string };
  api: object;
}

/** Tabs in a row. */
function createDock() {
  const store = createStore<Panel[]>(() => []);
  const change = (panels: Panel[]) => store.setState(panels, true);
  const api = {
    get panels(): Panel[] {
      return store.getState();
    },
    groups: [],
    activePanel: null,
    getPanel: (id: string): Panel | undefined => api.panels.find((panel) => panel.id === id),
    addPanel({ id, params }: Omit<Panel, 'api'>): void {
      const close = () => change(api.panels.filter((panel) => panel.id !== id));
      const updateParameters = (params: Panel['params']) =>
        change(api.panels.map((panel) => (panel.id === id ? { ...panel, params } : panel)));
      change([...api.panels, { id, params, api: { setActive() {}, setTitle() {}, close, updateParameters } }]);
    },
  };
  return Object.assign(store, { api: api as never });
}
