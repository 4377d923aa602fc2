import { mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { dice } from '../dice';
import { Program } from '../journeys/harness';
import { processesOf, survivors } from '../processes';
import { StubModelServer } from '../stub-model-server';
import { lastingFolder } from '../temporary-folder';
import { ACTIONS } from './actions';
import { growth, type Needs, needsOf } from './needs';
import { BOOKS, CHAPTERS, Writer } from './writer';

const MINUTE = 60_000;
const MAX_FAULTS = 20;
/** So many minutes have a first third and a last. */
const MIN_COURSE = 6;

/**
 * Does everything that a writer does, in any order, and looks once a minute what the program needs. The same seed does
 * the same things. Returns what went wrong: actions that failed, needs that grew, processes that outlived the program.
 */
export async function soak(
  seed: number,
  { actions, minutes }: { actions: number; minutes: number },
  tell: (line: string) => void,
): Promise<{ done: number; faults: string[] }> {
  const next = dice(seed);
  const faults: string[] = [];
  const course: Needs[] = [];
  const model = await StubModelServer.start();
  const program = startProgram();
  const chances = Object.entries(ACTIONS).flatMap(([name, [chance]]) => Array<string>(chance).fill(name));
  let done = 0;
  try {
    const page = await program.mainPage();
    const writer = new Writer(program, page, model);
    await writer.settleIn();
    const begin = Date.now();
    while (done < actions && Date.now() < begin + minutes * MINUTE && faults.length < MAX_FAULTS) {
      const name = chances[next(chances.length)]!;
      done++;
      // What an action does may depend on the machine, and must not change the next one.
      writer.roll = dice(seed * 100_000 + done);
      try {
        await ACTIONS[name]![1](writer);
      } catch (error) {
        if (program.process.exitCode !== null) throw error;
        faults.push(`${done}. ${name}: ${String(error).slice(0, 600)}`);
        tell(`✗ ${faults.at(-1)}`);
        await writer.recover();
      }
      if (Date.now() < begin + (course.length + 1) * MINUTE) continue;
      await writer.rest();
      const needs = await needsOf(program, page);
      course.push(needs);
      const figures = Object.entries(needs).map(([what, amount]) => `${what} ${amount.toFixed()}`);
      tell(`${course.length} min, ${done} actions; ${figures.join(', ')}`);
    }
    if (course.length < MIN_COURSE) tell('too short to say whether anything grows');
    else faults.push(...growth(course));
    faults.push(...(await quit(program, writer)));
  } finally {
    await program.stop();
    await model.close();
  }
  return { done, faults };
}

function startProgram(): Program {
  const home = lastingFolder();
  const texts = Object.entries({
    '资料/潮汐.md': '退潮以后，礁石上留着盐。\n',
    '资料/灯塔.md': '# 灯塔\n灯油要在天黑以前添满。\n',
    '旧书.txt': '第一章 渡口\n摆渡人在雾里点起灯笼。\n',
    'skill/SKILL.md': '---\nname: 校潮汐\ndescription: 查对潮汐的时间\n---\n先看初一和十五。\n',
  });
  for (const [relPath, text] of texts) {
    mkdirSync(join(home, relPath, '..'), { recursive: true });
    writeFileSync(join(home, relPath), text);
  }
  const vault = Object.fromEntries(
    BOOKS.flatMap((book) => [
      ...CHAPTERS.map((chapter) => [`${book}/正文/${chapter}.md`, `${book}，${chapter}。\n`]),
      [`${book}/人物/温伯.md`, '守灯塔的老人。\n'],
      [`${book}/大纲/总纲.md`, '二十年后，灯又亮了。\n'],
    ]),
  );
  // Whether a dialog wants a path or a button, this is an answer.
  const dialogs = Array(20_000).fill({ button: 1, path: join(home, '导出.txt') });
  return Program.start({ home, vault, dialogs, main: resolve('dist/soak/program.js') });
}

/** Quits as a writer does, and returns what is still there afterwards. */
async function quit(program: Program, writer: Writer): Promise<string[]> {
  await writer.rest();
  const started = processesOf(program.home);
  program.process.kill('SIGTERM');
  const code = await Promise.race([program.exitCode(), wait(30_000, 'nothing', { ref: false })]);
  const faults = code === 0 ? [] : [`quitting ended with ${code}`];
  const left = await survivors([...new Set([...started, ...processesOf(program.home)])]);
  return [...faults, ...left.map((name) => `${name} still runs after quitting`)];
}
