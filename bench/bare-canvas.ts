import { type Edge, type Node, ReactFlow, type ReactFlowProps, useEdgesState, useNodesState } from '@xyflow/react';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';

/** The canvas component with nodes and lines of its own kinds, in the place of ours. Removes itself when called again. */
export function showBareCanvas(parent: Element, nodes: Node[], edges: Edge[]): () => void {
  const place = document.createElement('div');
  place.style.cssText = 'position:absolute;inset:0;z-index:9;background:var(--bg-canvas)';
  place.className = 'bare-canvas';
  parent.append(place);
  const root = createRoot(place);
  root.render(createElement(Canvas, { nodes, edges }));
  return () => {
    root.unmount();
    place.remove();
  };
}

function Canvas(props: { nodes: Node[]; edges: Edge[] }) {
  const [nodes, , onNodesChange] = useNodesState(props.nodes);
  const [edges, , onEdgesChange] = useEdgesState(props.edges);
  const settings: ReactFlowProps = { nodes, edges, onNodesChange, onEdgesChange, panOnDrag: [1], minZoom: 0.1 };
  return createElement(ReactFlow, { ...settings, fitView: true, proOptions: { hideAttribution: true } });
}
