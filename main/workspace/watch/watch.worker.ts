import { relative, sep } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { watch } from 'chokidar';
import type { FileEvent } from './watcher';

/** Folders of other programs, which change often and concern nobody here. */
const IGNORED_SEGMENTS = ['.git', '.obsidian', '.trash', 'node_modules'];
/** How long it must be quiet before a batch is reported. */
const DEBOUNCE_MS = 150;

const { root } = workerData as { root: string };
const pending = new Map<string, FileEvent>();
let timer: NodeJS.Timeout | undefined;

const watcher = watch(root, {
  ignoreInitial: true,
  // A link may lead out of the workspace, or round in a circle.
  followSymlinks: false,
  ignored: (path) => /\.tmp$/i.test(path) || path.split(/[/\\]/).some((segment) => IGNORED_SEGMENTS.includes(segment)),
  awaitWriteFinish: { stabilityThreshold: 120, pollInterval: 40 },
});
for (const type of ['add', 'change', 'unlink', 'addDir', 'unlinkDir'] as const) {
  watcher.on(type, (path) => note({ type, relPath: relative(root, path).split(sep).join('/') }));
}
watcher.on('error', () => {});
watcher.on('ready', () => parentPort?.postMessage('ready'));

function note(event: FileEvent) {
  if (!event.relPath) return;
  const key = `${event.type}:${event.relPath}`;
  if (!pending.has(key)) pending.set(key, event);
  clearTimeout(timer);
  timer = setTimeout(deliver, DEBOUNCE_MS);
}

function deliver() {
  parentPort?.postMessage([...pending.values()]);
  pending.clear();
}
