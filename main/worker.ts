import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';

/** Starts the worker `<name>.worker.ts`, for work that would keep the back end waiting. */
export const startWorker = (name: string, workerData?: unknown) => new Worker(workerFile(name), { workerData });

/** The build puts all workers beside the program. Tests run the sources, but use the built workers. */
export function workerFile(name: string): string {
  const folder = import.meta.url.endsWith('.ts') ? '../dist/main/' : './';
  return fileURLToPath(new URL(`${folder}${name}.worker.js`, import.meta.url));
}
