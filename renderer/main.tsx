import './look/index.css';
import { lazy, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { parsePopoutRoute } from './state/route';
import { PopoutBoardWindow, PopoutWindow } from './workbench/slots';

const WorkbenchShell = lazy(async () => ({ default: (await import('./workbench/workbench-shell')).WorkbenchShell }));

function Page() {
  const route = parsePopoutRoute(window.location.hash);
  if (route.kind === 'file') return <PopoutWindow relPath={route.relPath} />;
  if (route.kind === 'board') {
    const { bookId, bookRoot, pageId } = route;
    return <PopoutBoardWindow initialBookId={bookId} initialBookRoot={bookRoot} initialPageId={pageId} />;
  }
  return (
    <Suspense>
      <WorkbenchShell />
    </Suspense>
  );
}

createRoot(document.getElementById('root')!).render(<Page />);
