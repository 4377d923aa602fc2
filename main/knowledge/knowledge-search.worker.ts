import { workerData } from 'node:worker_threads';
import { callByName, offer } from '../remote';
import { KnowledgeBase } from './folders/knowledge-base';
import type { LibraryThread } from './library';
import { ReferenceShelf } from './shelf/shelf';

/** All that only reads. It has a thread of its own, so a search does not wait for a novel that is being indexed. */
const stores = { kb: new KnowledgeBase(workerData.kb), shelf: new ReferenceShelf(workerData.shelf) };

offer({ call: (database, name, args) => callByName(stores[database], name, args) } satisfies LibraryThread);
