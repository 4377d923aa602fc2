import './knowledge.css';
import { activeBook, useWorkspaceStore } from '../../state/workspace-store';
import { KbConnectorSection } from './connectors-section';
import { MountsSection } from './mounts-section';
import { WorksSection } from './works-section';

/** The knowledge that all books share: what is asked where it lies, and the folders and works that are indexed here. */
export function ReferenceShelfTab() {
  const root = useWorkspaceStore((state) => activeBook(state)?.bookRoot);
  const title = useWorkspaceStore((state) => activeBook(state)?.title ?? '');
  const book = root ? { key: root, title } : null;
  return (
    <div className="settings-page">
      <KbConnectorSection book={book} />
      <MountsSection book={book} />
      <WorksSection />
    </div>
  );
}
