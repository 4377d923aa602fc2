import { Loading } from '../controls/loading';
import { ErrorNote } from '../controls/notes';
import { useSettingsStore } from '../state/settings-store';

interface UnreadProps {
  list: 'apiConnections' | 'clis' | 'assistantModes' | 'skillsOverview';
  name: string;
  /** The book whose own choices belong to the list. */
  bookKey?: string;
}

/** Without it, a list that is still being read or could not be would look empty. Renders nothing once it was read. */
export function Unread({ list, name, bookKey }: UnreadProps) {
  const reason = useSettingsStore((state) => state.loadErrors[list]);
  if (reason === undefined) return <Loading>正在读取{name}…</Loading>;
  return (
    <ErrorNote onReread={() => void useSettingsStore.getState().loadAll(bookKey)}>
      {reason && `未能读取${name}：${reason}`}
    </ErrorNote>
  );
}
