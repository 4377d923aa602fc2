import 'dockview-react/dist/styles/dockview.css';
import { DockviewReact, type DockviewReadyEvent, type IDockviewPanelProps } from 'dockview-react';
import { useLayoutEffect } from 'react';
import { panelPath, setDockApi } from '../state/tab-bridge';
import { useWorkspaceStore } from '../state/workspace-store';
import { EntityGraphPane, NovelEditorPane } from './slots';

const PANEL_COMPONENTS = {
  markdownPane: ({ params, api }: IDockviewPanelProps) => (
    <NovelEditorPane relPath={panelPath({ id: api.id, params })} />
  ),
  entityGraphPane: () => <EntityGraphPane />,
};

export function DockWorkspace() {
  const workspaceRoot = useWorkspaceStore((state) => state.snapshot?.workspaceRoot);
  return workspaceRoot && <Dock key={workspaceRoot} />;
}

function Dock() {
  useLayoutEffect(() => () => setDockApi(null), []);
  const ready = ({ api }: DockviewReadyEvent) => {
    api.onDidActivePanelChange(({ panel }) =>
      useWorkspaceStore.getState().setActiveRelPath(panel ? panelPath(panel) : null),
    );
    setDockApi(api);
  };
  return <DockviewReact components={PANEL_COMPONENTS} onReady={ready} />;
}
