import { workerData } from 'node:worker_threads';
import { callByName, offer, tell } from '../remote';
import { MountedFolders } from './folders/mounted-folders';
import type { LibraryThread } from './library';
import { ImportedWorks } from './shelf/works';

/** All that writes to the databases. It shares one thread, so all writes take turns. */
const stores = { kb: new MountedFolders(workerData.kb, tell), shelf: new ImportedWorks(workerData.shelf) };

offer({ call: (database, name, args) => callByName(stores[database], name, args) } satisfies LibraryThread);
