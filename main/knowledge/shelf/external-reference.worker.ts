/*
 * Answers a single call: opens the database, runs the named method of the reader and closes it
 * again.
 */
import { answerOneCall } from '../../one-call';
import { callByName } from '../../remote';
import { ExternalReferenceReader } from './external';

void answerOneCall({
  read(path: string, name: string, args: unknown[]) {
    const reader = new ExternalReferenceReader(path);
    try {
      return callByName(reader, name, args);
    } finally {
      reader.close();
    }
  },
});
