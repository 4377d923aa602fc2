import { answerOneCall } from '../../one-call';
import { ExternalReferenceReader } from './external';

/** Opens the database for one call. */
const reading =
  <Args extends unknown[], Answer>(read: (reader: ExternalReferenceReader, ...args: Args) => Answer) =>
  (path: string, ...args: Args): Answer => {
    const reader = new ExternalReferenceReader(path);
    try {
      return read(reader, ...args);
    } finally {
      reader.close();
    }
  };

type Args<Name extends 'search' | 'getCard' | 'readRange'> = Parameters<ExternalReferenceReader[Name]>;

void answerOneCall({
  check: reading(() => null),
  listWorks: reading((reader) => reader.listWorks()),
  search: reading((reader, ...args: Args<'search'>) => reader.search(...args)),
  getCard: reading((reader, ...args: Args<'getCard'>) => reader.getCard(...args)),
  readRange: reading((reader, ...args: Args<'readRange'>) => reader.readRange(...args)),
});
