import { readFileSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { factsOf } from './text-facts';

/** Reads one document and ends. */
parentPort?.postMessage(factsOf(readFileSync(workerData.path, 'utf8')));
