import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { FileChange } from '#shared/records/assistant';
import { answered } from '../answered';
import { dice } from '../dice';
import { Program } from '../journeys/harness';
import type { StubReply } from '../model-protocols';
import { processesOf, survivors } from '../processes';
import { StubModelServer } from '../stub-model-server';
import { lastingFolder } from '../temporary-folder';
import { BoardHand } from './board-hand';
import { brokenFiles, leftovers } from './disk-check';
import { GrowingPassage } from './growing-passage';
import { MountedNotes } from './mounted-notes';
import type { Dice } from './sideshow';
import { SmallDisk } from './small-disk';
import { nextWrite } from './torture';
import { Writer } from './writer';

const BOOK = '退潮以后';
/** The id of a book that was opened from the shelf. */
const OPEN_BOOK = '.';
const DOCUMENTS = ['正文/第1章 借灯.md', '正文/第2章 澄口镇.md', '人物/林海.md', '大纲/总纲.md'];
/** The writer types in it, which the assistant leaves alone. */
const CHAPTER = '第3章 归人';
/** Made by the assistant. */
const NEW_DOCUMENT = '设定/灯塔.md';
const ALL = [...DOCUMENTS, NEW_DOCUMENT];

const FILLER = '潮水退去以后，礁石上只剩下一盏灯。\n'.repeat(500);
const title = (draft: number) => `第 ${draft} 稿`;
const textOf = (draft: number) => `${title(draft)}\n${FILLER}`;

/** The number of the draft that each document has; 0 when there is none. */
type Drafts = Record<string, number>;

/**
 * Ends the program while the assistant rewrites a book, again and again. After each crash every document must be as one
 * of the writes left it. The page must offer to undo exactly the writes that have happened, and that must bring back
 * every text word for word. Meanwhile cards are written on the board, a passage grows in a chapter, and a folder is
 * indexed. Returns what went wrong.
 */
export async function tortureAssistant(
  seed: number,
  { kills = Number.POSITIVE_INFINITY, minutes = Number.POSITIVE_INFINITY },
  tell: (line: string) => void = () => {},
): Promise<{ kills: number; writes: number; faults: string[] }> {
  const end = Date.now() + minutes * 60_000;
  const toll = { kills: 0, writes: 0, faults: [] as string[] };
  const home = lastingFolder();
  const disk = new SmallDisk(home, 256);
  const vault = Object.fromEntries(DOCUMENTS.map((relPath) => [`${BOOK}/${relPath}`, textOf(1)]));
  vault[`${BOOK}/正文/${CHAPTER}.md`] = '((写雨夜打斗))\n\n';
  const model = await StubModelServer.start();
  const notesFolder = join(home, '笔记');
  mkdirSync(notesFolder);
  let program = Program.start({ home, vault, dialogs: [{ path: notesFolder }] });
  let drafts: Drafts = { ...Object.fromEntries(DOCUMENTS.map((relPath) => [relPath, 1])), [NEW_DOCUMENT]: 0 };
  let startedAt = Date.now();
  const known = new Set<string>();
  let passage: GrowingPassage | undefined;
  try {
    await allowEverything(program, model);
    passage = await GrowingPassage.open(program, BOOK, CHAPTER);
    const board = new BoardHand(BOOK);
    const sideshows = [passage, board, await MountedNotes.mount(program, notesFolder)];
    while (toll.kills < kills && Date.now() < end) {
      const round = ++toll.kills;
      const fault = (what: string) => {
        toll.faults.push(`round ${round}: ${what}`);
        tell(`✗ ${what}`);
      };
      const roll = dice(seed * 10_000 + round);
      model.fallback = rewriting(program, roll);
      await say(program, `改第 ${round} 遍`);
      await program.until('request to the model', () => model.chats.length > 0);
      let crashedAt = Number.POSITIVE_INFINITY;
      const isFull = disk.canBeFull && roll(4) === 0;
      // The board says so when it cannot save, and other programs cannot write either.
      const running = (isFull ? [passage] : sideshows).map((show) =>
        show.run(program, dice(roll(10_000))).catch((error) => {
          if (Date.now() < crashedAt) fault(`${error.stack}`);
        }),
      );
      await wait(roll(8000));
      const makeRoom = isFull ? disk.fill() : () => {};
      await wait(roll(8000));
      const records = join(program.userData, 'assistant-checkpoints');
      // On a slow machine nothing may have been written so far.
      mkdirSync(records, { recursive: true });
      const folders = [join(program.vault, BOOK, '正文'), join(records, ...readdirSync(records).slice(0, 1))];
      const moment = roll(3);
      if (moment < 2) await Promise.race([wait(2000), nextWrite(folders[moment]!)]);
      await wait(roll(10));
      crashedAt = Date.now();
      const processes = processesOf(home);
      await program.kill();
      await Promise.all(running);
      makeRoom();
      model.requests.length = 0;

      for (const file of brokenFiles(home)) fault(`${file} is broken`);
      for (const file of leftovers(home, startedAt)) fault(`${file} stays for ever`);
      const found = readDrafts(program, fault);
      startedAt = Date.now();
      program = Program.start({ home });
      const { writer, drafts: unsaved } = await Writer.open(program, BOOK);
      if (unsaved.length > 0) await writer.save(CHAPTER);
      for (const show of sideshows) for (const what of await show.check(program, crashedAt)) fault(what);
      for (const name of await survivors(processes)) fault(`${name} outlived the program`);
      const offered = (await changesOf(program)).filter(({ changeId }) => !known.has(changeId));
      for (const { changeId } of offered) known.add(changeId);
      for (const [relPath, draft] of Object.entries(found)) {
        const writes = draft - drafts[relPath]!;
        const count = offered.filter((change) => change.relPath === relPath).length;
        toll.writes += writes;
        if (count !== writes) fault(`${relPath} was written ${writes} times, and ${count} writes can be undone`);
      }
      if (roll(4) === 0) {
        drafts = found;
      } else {
        for (const { changeId } of offered.toReversed())
          await undo(program, changeId).catch((error) => fault(`${error}`));
        const undone = readDrafts(program, fault);
        for (const [relPath, draft] of Object.entries(drafts)) {
          if (undone[relPath] !== draft) fault(`${relPath} did not come back as it was`);
        }
        drafts = undone;
      }
      tell(`${round}. killed after ${offered.length} writes of the assistant${isFull ? ', with a full disk' : ''}`);
    }
  } finally {
    await program.kill();
    disk.remove();
    await program.stop();
    await model.close();
    await passage?.close();
  }
  return toll;
}

/**
 * A model that gives documents their next drafts, whole or in part. Now and then its server stops answering or ends the
 * connection in the middle.
 */
function rewriting(program: Program, roll: Dice): () => StubReply {
  const write = (relPath: string) => {
    const draft = draftOf(program, relPath);
    if (draft > 0 && roll(2) === 0) {
      const patch = { target: title(draft), replacement: title(draft + 1) };
      return { name: 'book_patch_file', args: { path: relPath, ...patch } };
    }
    return { name: 'book_write_file', args: { path: relPath, content: textOf(draft + 1) } };
  };
  return () => ({
    toolCalls: ALL.toSpliced(roll(ALL.length), 1)
      .toSpliced(roll(ALL.length - 1), 1)
      .map(write),
    delay: 300,
    cut: roll(20) === 0,
    hold: roll(20) === 0 ? new Promise(() => {}) : undefined,
  });
}

function draftOf(program: Program, relPath: string): number {
  if (!existsSync(join(program.vault, BOOK, relPath))) return 0;
  return Number(/\d+/.exec(program.read(`${BOOK}/${relPath}`)));
}

function readDrafts(program: Program, fault: (what: string) => void): Drafts {
  return Object.fromEntries(
    ALL.map((relPath) => {
      const draft = draftOf(program, relPath);
      if (draft > 0 && program.read(`${BOOK}/${relPath}`) !== textOf(draft))
        fault(`${relPath} holds what nobody wrote`);
      return [relPath, draft];
    }),
  );
}

async function allowEverything(program: Program, model: StubModelServer): Promise<void> {
  await Writer.open(program, BOOK);
  const answers = await (await program.mainPage()).evaluate(
    async ([bookId, connection]) => [
      await novelApi!.settings.saveApiConnection({ ...connection, applyTo: 'assistant' }),
      await novelApi!.assistant.setManuscriptPermission({ bookId, enabled: true, permissionScope: 'book' }),
    ],
    [OPEN_BOOK, model.connection] as const,
  );
  for (const answer of answers) if (!answer.ok) throw new Error(answer.error);
}

async function say(program: Program, text: string): Promise<void> {
  const page = await program.mainPage();
  await page.evaluate(([bookId, text]) => void novelApi!.assistant.send({ bookId, text }), [OPEN_BOOK, text] as const);
}

async function changesOf(program: Program): Promise<FileChange[]> {
  const state = await (await program.mainPage()).evaluate(
    (bookId) => novelApi!.assistant.getState({ bookId }),
    OPEN_BOOK,
  );
  return answered(state).activeThread.messages.flatMap(({ fileChanges }) => fileChanges ?? []);
}

async function undo(program: Program, changeId: string): Promise<void> {
  const request = { bookId: OPEN_BOOK, changeId, includeLater: false };
  const answer = await (await program.mainPage()).evaluate(
    (request) => novelApi!.assistant.undoCheckpoint(request),
    request,
  );
  answered(answer);
}
