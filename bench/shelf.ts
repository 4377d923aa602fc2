import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { PAGE_ORIGIN } from '../host/browser/assets';
import { findBrowser } from '../host/browser/find';
import { Program } from '../tests/journeys/harness';
import { Screen } from '../tests/journeys/screen';
import { type Bench, median } from './measure';

const BUILT = fileURLToPath(new URL('..', import.meta.url));
const BOOKS = 12;
const RUNS = 9;

/**
 * Starts the program with books on its shelf, and in turn a bare browser that shows the same shelf from plain files,
 * and watches the screen until nothing changes there any more: then every title can be read.
 */
const bench: Bench = async (folder) => {
  if (!Screen.isInstalled) return [];
  const frames = join(folder, 'frames');
  mkdirSync(frames);
  const screen = await Screen.open(1440, 960, frames);
  // Over a book the pointer would bring its tooltip, long after the titles.
  await screen.click({ x: 1439, y: 959 });
  const empty = frame(frames);
  const vault = Object.fromEntries(
    Array.from({ length: BOOKS }, (_, n) => [`潮汐第${n + 1}卷/正文/第1章.md`, '台风走后，没有来电。']),
  );
  const program = Program.start({ screen, vault });
  try {
    const page = await program.mainPage();
    await page.getByText(`潮汐第${BOOKS}卷`).first().waitFor();
    // As long as words are counted, something turns.
    await page.waitForFunction(() => !document.body.textContent.includes('正在统计字数'));
    const shelf = join(folder, 'shelf.html');
    writeFileSync(shelf, asPlainFile(await page.content()));
    await program.kill();

    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
    const bare = [`--app=${pathToFileURL(shelf)}`, '--allow-file-access-from-files', '--window-size=1400,880']
      .concat('--no-first-run', '--password-store=basic', `--user-data-dir=${join(folder, 'bare')}`)
      .concat(asRoot);
    const env = { ...process.env, DISPLAY: screen.display };
    const startBare = () => spawn(findBrowser()!, bare, { stdio: 'ignore', env });
    const startOurs = () => Program.start({ home: program.home, screen }).process;
    const ours: number[] = [];
    const floor: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      floor.push(await untilStill(frames, empty, startBare));
      ours.push(await untilStill(frames, empty, startOurs));
    }
    return [
      {
        what: 'titles on the shelf readable',
        ms: median(ours.slice(1)),
        floor: 'a bare browser that shows the same shelf from files',
        floorMs: median(floor.slice(1)),
        atMost: 1.3,
      },
    ];
  } finally {
    // The last browser goes on writing for a moment.
    await setTimeout(1000);
    await program.stop();
    screen.close();
  }
};

export default bench;

/** The page as it stands, without its scripts, beside the files that it was built with. */
const asPlainFile = (page: string) =>
  page
    .replace(/<script\b.*?<\/script>|<link rel="modulepreload"[^>]*>|<meta http-equiv[^>]*>| crossorigin(="")?/gs, '')
    .replaceAll(`${PAGE_ORIGIN}/`, '')
    .replace('<head>', `<head><base href="${pathToFileURL(join(BUILT, 'renderer/index.html'))}">`);

/** How long (ms) the screen has to stay as it is before it counts as complete. */
const STILL = 1200;

/**
 * Returns how long (ms) after the start the screen changed for the last time. The program is told to end afterwards:
 * the start after a crash takes longer.
 */
async function untilStill(frames: string, empty: Buffer, start: () => ChildProcess): Promise<number> {
  while (!frame(frames).equals(empty)) await setTimeout(20);
  await setTimeout(300);
  const started = performance.now();
  const child = start();
  let last = empty;
  let changed = 0;
  while (changed === 0 || performance.now() - started - changed < STILL) {
    await setTimeout(5);
    const now = frame(frames);
    if (now.equals(last)) continue;
    last = now;
    changed = performance.now() - started;
  }
  child.kill();
  await once(child, 'exit');
  return changed;
}

/** What the screen shows now. The server keeps it in this file. */
const frame = (folder: string) => readFileSync(join(folder, 'Xvfb_screen0'));
