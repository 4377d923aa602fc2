import { Worker } from 'node:worker_threads';

/**
 * Starts the worker whose source is `<name>.worker.ts`, for work that would hold up the back end.
 * The build puts every worker beside the program; tests, which run the sources, use the built ones.
 */
export function startWorker(name: string, workerData?: unknown): Worker {
  const folder = import.meta.url.endsWith('.ts') ? '../dist/main/' : './';
  return new Worker(new URL(`${folder}${name}.worker.js`, import.meta.url), { workerData });
}
