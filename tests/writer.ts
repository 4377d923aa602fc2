import { basename, join, relative } from 'node:path';
import { vi } from 'vitest';
import type { ScriptedWindow } from '../host/scripted';
import type { OpenFileBuffer } from '../renderer/state/open-document';
import type { Answer, Sent } from '../shared/bridge';
import type { Back } from './held-bridge';
import { type MainPage, openMainPage, openPopoutPage, type PopoutPage } from './pages';
import { SlowBackEnd } from './slow-back-end';

interface Typed {
  /** When it was typed, or when there was room for crash drafts again after that. */
  at: number;
  /** The window that it was typed in, which another program has none of. */
  window?: ScriptedWindow;
}

interface Text {
  path: string;
  text: string;
}

/** Types, saves, renames, turns to other books … and answers what the windows ask, all by chance. Now and then, one crashes. */
export class Writer {
  readonly backEnd: SlowBackEnd;
  main!: MainPage;
  popout?: PopoutPage & { window: ScriptedWindow; isClosing?: boolean };
  /** The words that must not get lost. Each tells by its first two letters which text it belongs to. */
  readonly words = new Map<string, Typed>();
  written = 0;
  created = 0;
  /** Texts that the writer has deleted, and when. */
  readonly deleted = new Map<string, number>();
  /** What the writer has thrown away, and when. */
  readonly discarded = new Map<string, number>();
  /** The texts that another window or program has added to, or that may have come back from a draft. */
  readonly changedElsewhere = new Set<string>();
  fault?: string;
  isAnswering = false;
  mayClose = false;
  /** The words that the question in view is about. */
  atStake: string[] = [];
  /** The offer of crash drafts that the writer has closed without a decision. */
  putOff = '';
  /** Since when crash drafts find no room on the disk. */
  noRoomSince?: number;
  /** What is typed is kept from a crash after this time (ms): a draft is written every four seconds, and is on its way then. */
  readonly keptAfter: number;

  constructor(
    folder: string,
    readonly upTo: (n: number) => number,
  ) {
    const books = {
      a: { '正文/卷1/1.md': 'a1', '正文/卷1/2.md': 'a2', '人物/甲.md': 'a3' },
      b: { '正文/卷1/1.md': 'b1', '正文/2.md': 'b2' },
    };
    this.backEnd = new SlowBackEnd(folder, books, upTo);
    this.keptAfter = Math.max(5000, 4000 + this.backEnd.pause);
    const autoSaveEnabled = upTo(2) > 0;
    Object.assign(this.backEnd.back, {
      'workspace:getSettings': () => ({ theme: 'dark', autoSaveEnabled }),
      'window:ackCloseCheck': () => ({ ok: true }),
      'window:confirmClose': ({ allow }: { allow: boolean }) => {
        this.mayClose = allow;
        return { ok: true };
      },
    });
  }

  get state() {
    return this.main.app.useWorkspaceStore.getState();
  }

  get overlays() {
    return this.main.app.useOverlayStore.getState();
  }

  pick = <T>(from: readonly T[]): T | undefined => from[this.upTo(from.length)];
  books = () => Object.keys(this.backEnd.workspaces);
  documents = () => this.state.snapshot?.tree.map(({ relPath }) => relPath) ?? [];
  tabs = () => this.main.app.getDockApi()?.panels.map(this.main.app.panelPath) ?? [];
  /** As the dialog that offers crash drafts knows whether it was closed already. */
  offer = () => this.state.recoverableDrafts.map(({ updatedAt }) => updatedAt).join();

  /** Opens the main window, or its page once more. It returns to the book that the back end has still open. */
  async begin(): Promise<void> {
    const ownAnswers: Back = {
      'file:write': (sent) => this.writeFromMainWindow(sent),
      'file:delete': (sent) => this.deleteFromMainWindow(sent),
    };
    this.isAnswering = false;
    this.putOff = '';
    this.main = await openMainPage(this.backEnd.connect(this.backEnd.mainWindow, ownAnswers));
    this.followStores();
    void this.state.init();
  }

  /** Does one thing. Resolves when the pages are there that this opens. */
  async act(): Promise<void> {
    const { unsavedModal, quittingLocked } = this.overlays;
    const offer = this.offer();
    if (this.upTo(offer ? 15 : 60) === 0) await this.crash();
    else if (quittingLocked) return;
    else if (unsavedModal) this.answer(this.pick(['save', 'save', 'cancel', 'discard'] as const)!);
    else if (offer !== this.putOff)
      this.decideOnDrafts(this.pick(['restore', 'restore', 'discard', 'later'] as const)!);
    else if (this.upTo(2) === 0) this.type();
    else if (this.upTo(5) === 0) this.typeInPopout();
    else if (!this.popout && this.upTo(12) === 0) await this.popOut(this.pick(this.documents()));
    else this.doSomethingElse();
  }

  doSomethingElse(): void {
    const { state, main, backEnd } = this;
    const relPath = this.pick(this.documents());
    const volume = relPath?.match(/^.*正文\/.+(?=\/)/)?.[0];
    const book = this.pick([...this.books(), '/gone'])!;
    const anyRoot = this.pick([book, backEnd.vault])!;
    const newName = `${this.upTo(4)}.md`;
    const [what, run] = this.pick<[string, () => unknown]>([
      [`open ${relPath}`, () => relPath && main.app.openWorkspaceTab(relPath)],
      [`look up ${relPath}`, () => relPath && state.showBeside('dialog', relPath)],
      ['leave the note', () => state.showBeside('dialog', null)],
      [`save ${relPath}`, () => relPath && state.saveFile(relPath)],
      ['close a tab', () => this.tabs().length > 0 && state.requestCloseTab(this.pick(this.tabs())!)],
      [`rename ${relPath} to ${newName}`, () => relPath && state.renameEntry(relPath, newName)],
      [`rename ${volume}`, () => volume && state.renameEntry(volume, `卷${this.upTo(3)}`)],
      ['rename a book', () => backEnd.isUnplugged || this.renameBook()],
      [`turn to ${book}`, () => state.switchBookTab(book)],
      [`open ${anyRoot}`, () => anyRoot !== state.snapshot?.workspaceRoot && state.openWorkspace(anyRoot)],
      [`close ${book}`, () => state.closeBookTab(book, { confirmUnsaved: true })],
      ['create a document', () => this.create(`正文/${this.upTo(4)}.md`)],
      [`delete ${relPath}`, () => relPath && this.upTo(2) === 0 && state.deleteEntry(relPath)],
      ['fill the disk, or make room', () => this.fillDisk()],
      ['unplug the drive of the books', () => this.upTo(4) === 0 && this.unplug()],
      ['use another program', () => backEnd.isUnplugged || this.changeElsewhere()],
      ['review a passage', () => this.pick([...main.panes])?.review(this.upTo(3) > 0)],
      ['turn away from the windows', () => dispatchEvent(new Event('blur'))],
      ['close the other window', () => this.closePopout()],
      ['close the window', () => this.askToClose('close')],
      // Another window refuses in the end.
      [
        'quit',
        () =>
          this.askToClose('quit').then(() =>
            setTimeout(() => main.app.useOverlayStore.setState({ quittingLocked: false }), 2000),
          ),
      ],
    ])!;
    backEnd.note(what);
    void run();
  }

  /** One of the pages crashes, and its window loads it anew; or the program does with all of them, and is started again. */
  async crash(): Promise<void> {
    const { backEnd, main, popout } = this;
    const what = this.pick(['main page', 'program', ...(popout ? ['popped out page'] : [])])!;
    // What was typed last may just have been kept, or not yet.
    await vi.advanceTimersByTimeAsync(this.upTo(2) * this.keptAfter);
    const lastRoot = this.state.snapshot?.workspaceRoot;
    backEnd.note(`CRASH of the ${what}`);
    if (what === 'popped out page') {
      this.forgiveLatest(popout!.window);
      const { relPath } = popout!.popout.getState();
      backEnd.losePage(popout!.window);
      popout!.close();
      return this.openPopout(popout!.window, relPath);
    }
    if (what === 'main page') {
      this.forgiveLatest(backEnd.mainWindow);
      backEnd.losePage(backEnd.mainWindow);
      main.close();
      return this.begin();
    }
    this.forgiveLatest();
    backEnd.start();
    for (const page of [main, popout]) page?.close();
    this.popout = undefined;
    await this.begin();
    void this.state.openWorkspace(lastRoot ?? this.pick(this.books())!);
  }

  /** What was typed in the last seconds before a crash may be lost, and what was thrown away may be offered again. */
  forgiveLatest(window?: ScriptedWindow): void {
    const since = (this.noRoomSince ?? Date.now()) - this.keptAfter;
    for (const [word, typed] of this.words) {
      if (typed.window && (!window || typed.window === window) && typed.at > since) this.words.delete(word);
    }
    const isLate = (at: number) => at > Date.now() - this.keptAfter;
    for (const [word, at] of this.discarded) if (isLate(at)) this.discarded.delete(word);
    for (const [text, at] of this.deleted) if (isLate(at)) this.changedElsewhere.add(text);
  }

  newWord(text: string, where: string, window?: ScriptedWindow): string {
    const word = `${text.slice(0, 2)}.${++this.written}`;
    this.words.set(word, { at: Date.now(), window });
    this.backEnd.note(`write ${word} in ${where}`);
    return word;
  }

  /** These words are not needed any more. */
  letGo(words: string[]): void {
    for (const word of words) this.words.delete(word);
  }

  /**
   * The writer does not want these words any more. Once that is done, they must not be offered again, unless they are
   * somewhere else, too.
   */
  throwAway(words: string[], done: unknown): void {
    this.letGo(words);
    void Promise.resolve(done).then(() => {
      const offers = [...this.state.recoverableDrafts, ...(this.popout?.popout.getState().recoverableDrafts ?? [])];
      const kept = wordsOf(...this.shown(), ...offers.map((draft) => draft.content), ...this.textsOnDisk());
      for (const word of words) if (!kept.has(word)) this.discarded.set(word, Date.now());
    });
  }

  type(): void {
    const { document } = this.pick([...this.main.panes]) ?? {};
    const buffer = document?.buffer();
    if (!buffer || buffer.loading || buffer.error !== undefined) return;
    const { content, relPath } = buffer;
    document!.edit(`${content} ${this.newWord(content, relPath, this.backEnd.mainWindow)}`);
  }

  /** What the writer knows of the texts, besides the editors. */
  followStores(): void {
    const { useWorkspaceStore, useOverlayStore } = this.main.app;
    useOverlayStore.subscribe(({ unsavedModal }, before) => {
      if (!unsavedModal || before.unsavedModal) return;
      const { openFiles } = this.state;
      this.atStake = unsavedModal.files.flatMap(({ relPath }) => unsavedWords(openFiles[relPath]!));
    });
    useWorkspaceStore.subscribe(({ openFiles, recoverableDrafts }, before) => {
      if (recoverableDrafts.length === 0) this.putOff = '';
      if (openFiles === before.openFiles) return;
      const known = Object.values(before.openFiles);
      for (const buffer of Object.values(openFiles)) {
        this.noticeRecovered(
          buffer,
          known.find(({ identity }) => identity === buffer.identity),
        );
      }
    });
  }

  /** A text that was put back from a draft may be older than the one on the disk, which must not get lost over it. */
  noticeRecovered(now: OpenFileBuffer, before?: OpenFileBuffer): void {
    if (!now.recoveredFromDraft || before?.recoveredFromDraft) return;
    this.changedElsewhere.add(now.content.slice(0, 2));
  }

  writeFromMainWindow(sent: Sent<'file:write'>): Answer<'file:write'> {
    try {
      return this.backEnd.back['file:write']!(sent);
    } catch (error) {
      const isConflict = String(error).includes('CONFLICT');
      if (isConflict && !this.changedElsewhere.has(sent.content.slice(0, 2))) {
        this.fault ??= `told of a change elsewhere that was its own: ${sent.relPath}`;
      }
      throw error;
    }
  }

  deleteFromMainWindow(sent: Sent<'file:delete'>): Answer<'file:delete'> {
    const { workspaces, root, back } = this.backEnd;
    const before = { ...workspaces[root!] };
    const answer = back['file:delete']!(sent);
    // What was typed there may belong to another text, whose place this one has taken.
    for (const text of [before[answer.relPath], this.state.openFiles[answer.relPath]?.content]) {
      if (text) this.deleted.set(text.slice(0, 2), Date.now());
    }
    return answer;
  }

  changeElsewhere(): void {
    const root = this.pick(this.books())!;
    const [relPath, text] = this.pick(Object.entries(this.backEnd.workspaces[root]!)) ?? [];
    if (!relPath || !text) return;
    this.changedElsewhere.add(text.slice(0, 2));
    if (this.upTo(4) > 0) this.backEnd.changeFile(root, relPath, `${text} ${this.newWord(text, join(root, relPath))}`);
    else {
      this.backEnd.note(`delete ${join(root, relPath)} elsewhere`);
      this.letGo(text.split(' '));
      this.backEnd.changeFile(root, relPath);
    }
  }

  fillDisk(): void {
    const { backEnd } = this;
    backEnd.isFull = !backEnd.isFull;
    backEnd.hasRoomForDrafts = !backEnd.isFull || this.upTo(3) > 0;
    if (!backEnd.hasRoomForDrafts) this.noRoomSince = Date.now();
    else if (this.noRoomSince !== undefined) {
      for (const typed of this.words.values()) if (typed.at > this.noRoomSince - this.keptAfter) typed.at = Date.now();
      this.noRoomSince = undefined;
    }
  }

  /** The drive is back after a while. */
  unplug(): void {
    const { backEnd } = this;
    if (backEnd.isUnplugged) return;
    backEnd.plug(true);
    setTimeout(() => backEnd.isUnplugged && backEnd.plug(false), this.upTo(20_000));
  }

  /** In an open vault, the program does it; a closed book may have another name when the program finds it again. */
  renameBook(): void {
    const { vault, root } = this.backEnd;
    const newPath = (book: string) => (book.endsWith('2') ? book.slice(0, -1) : `${book}2`);
    const openRoots = [root, this.state.snapshot?.workspaceRoot, this.popout?.popout.getState().workspaceRoot];
    const book = this.pick(this.books().filter((each) => !openRoots.includes(each)));
    if (!book) return;
    if (!openRoots.includes(vault)) this.backEnd.moveBook(book, newPath(book));
    else void this.state.renameEntry(basename(book), basename(newPath(book)));
  }

  create(relPath: string): void {
    const root = this.state.snapshot?.workspaceRoot;
    if (!root) return;
    const inVault = root === this.backEnd.vault;
    const book = inVault ? this.pick(this.books())! : root;
    const text = basename(book)[0] + String.fromCharCode(65 + this.created++);
    void this.state.createFile(inVault ? `${basename(book)}/${relPath}` : relPath, text);
  }

  async popOut(relPath?: string): Promise<void> {
    if (!relPath) return;
    this.backEnd.note(`pop out ${relPath}`);
    if (this.state.openFiles[relPath]?.dirty) void this.main.app.saveWholeDocument(relPath);
    await vi.advanceTimersByTimeAsync(3 * this.backEnd.pause);
    const root = this.state.snapshot?.workspaceRoot;
    if (this.backEnd.isUnplugged || !root || !(relPath in this.backEnd.filesOf(root))) return;
    await this.openPopout(this.backEnd.openPopout(root, relPath), relPath);
  }

  async openPopout(window: ScriptedWindow, relPath: string): Promise<void> {
    const ownAnswers: Back = { 'window:confirmClose': () => ({ ok: true }) };
    const page = await openPopoutPage(this.backEnd.connect(window, ownAnswers), relPath);
    this.popout = { ...page, window };
    page.popout.subscribe((now, before) => this.noticeRecovered(now, before));
  }

  /** There, an offered draft does not hide the text. */
  typeInPopout(): void {
    const { popout, window, isClosing } = this.popout ?? {};
    const state = popout?.getState();
    if (!state || isClosing || state.loading || state.error !== undefined) return;
    const { content } = state;
    const draft = this.main.app.offeredDraft(state);
    const choice = draft && this.pick(['restore', 'discard', 'later'] as const);
    this.changedElsewhere.add(content.slice(0, 2));
    if (choice) this.backEnd.note(`${choice} the draft in the other window`);
    if (choice === 'restore') state.restoreDraft();
    else if (choice === 'discard') {
      state.discardDraft();
      const kept = wordsOf(...this.shown());
      this.throwAway(
        draft!.content.split(' ').filter((word) => !kept.has(word)),
        undefined,
      );
    } else state.edit(`${content} ${this.newWord(content, `the popped out ${state.relPath}`, window)}`);
  }

  /** Saves, or else throws away what cannot be saved. */
  async closePopout(): Promise<void> {
    const page = this.popout;
    if (!page || page.isClosing) return;
    page.isClosing = true;
    const { handleSave, discardEdits } = page.popout.getState();
    if (!(await handleSave())) {
      const unsaved = unsavedWords(page.popout.getState());
      this.backEnd.note(`discard ${unsaved} in the other window`);
      const done = discardEdits();
      this.throwAway(unsaved, done);
      await done;
    }
    await page.app.confirmClose({ requestId: '', reason: 'close' }, true);
    this.popout = undefined;
    page.window.destroy();
    page.close();
  }

  answer(choice: 'save' | 'discard' | 'cancel'): void {
    if (this.isAnswering) return;
    const { title, error } = this.overlays.unsavedModal!;
    this.backEnd.note(`${title} (${error}): ${choice}`);
    // The documents may have been closed since, and their drafts kept.
    const shown = wordsOf(...this.shown());
    const done = this.state.resolveUnsavedModal(choice);
    if (choice === 'discard') {
      this.throwAway(
        this.atStake.filter((word) => shown.has(word)),
        done,
      );
    }
    this.whileAnswering(done);
  }

  decideOnDrafts(choice: 'restore' | 'discard' | 'later'): void {
    if (this.isAnswering) return;
    const { recoverableDrafts, restoreAllRecoverableDrafts, discardAllRecoverableDrafts } = this.state;
    this.backEnd.note(`${choice} drafts`);
    if (choice === 'later') this.putOff = this.offer();
    else if (choice === 'restore') {
      for (const { content } of recoverableDrafts) this.changedElsewhere.add(content.slice(0, 2));
      this.whileAnswering(restoreAllRecoverableDrafts());
    } else {
      const kept = wordsOf(...this.shown(), ...this.textsOnDisk());
      const done = discardAllRecoverableDrafts();
      const dropped = recoverableDrafts.flatMap(({ content }) => content.split(' '));
      this.throwAway(
        dropped.filter((word) => !kept.has(word)),
        done,
      );
      this.whileAnswering(done);
    }
  }

  whileAnswering(done: Promise<unknown>): void {
    const { main } = this;
    this.isAnswering = true;
    void done.finally(() => {
      if (main === this.main) this.isAnswering = false;
    });
  }

  askToClose(reason: 'close' | 'quit'): Promise<void> {
    this.mayClose = false;
    const unsaved = () => this.main.app.unsavedBuffers(this.state.openFiles);
    const { untilSaved, saveWorkspaceSessionNow: saveTheRest } = this.state;
    return this.main.app.answerCloseCheck({ requestId: '', reason }, { untilSaved, unsaved, saveTheRest });
  }

  /** Saves what can be saved and closes both windows. */
  async quit(): Promise<void> {
    this.backEnd.note('done for today');
    if (this.backEnd.isFull) this.fillDisk();
    if (this.backEnd.isUnplugged) this.backEnd.plug(false);
    void this.closePopout();
    await vi.advanceTimersByTimeAsync(80_000);
    this.mayClose = false;
    for (let tries = 0; !this.mayClose; tries++) {
      if (tries > 60) this.fail('the window does not close');
      this.compareWithDisk();
      const { unsavedModal } = this.overlays;
      if (unsavedModal) this.answer(unsavedModal.error ? 'discard' : 'save');
      else void this.askToClose('close');
      await vi.advanceTimersByTimeAsync(30_000);
    }
    this.main.close();
  }

  /** Once all has settled, the window shows what is there. */
  compareWithDisk(): void {
    const { openFiles, snapshot } = this.state;
    if (!snapshot) return;
    const files = this.backEnd.filesOf(snapshot.workspaceRoot);
    if (this.documents().sort().join() !== Object.keys(files).sort().join()) this.fail(`tree: ${this.documents()}`);
    for (const { relPath, dirty, loading, error, content } of Object.values(openFiles)) {
      if (loading) this.fail(`never loaded: ${relPath}`);
      const isShown = dirty || error !== undefined || !(relPath in files) || content === files[relPath];
      if (!isShown) this.fail(`outdated: ${relPath}: ${content}`);
    }
    for (const relPath of this.tabs()) if (!openFiles[relPath]) this.fail(`a tab without a document: ${relPath}`);
  }

  onDisk = (): Text[] =>
    Object.entries(this.backEnd.workspaces).flatMap(([root, files]) =>
      Object.entries(files).map(([relPath, text]) => ({ path: join(root, relPath), text })),
    );

  textsOnDisk = () => this.onDisk().map(({ text }) => text);

  /** The texts in the windows. */
  shown = (): string[] =>
    [...Object.values(this.state.openFiles), this.popout?.popout.getState()].map((buffer) => buffer?.content ?? '');

  checkTexts(texts = [...this.onDisk(), ...this.backEnd.storedDrafts()]): void {
    if (this.fault) this.fail(this.fault);
    for (const { path, text } of texts) {
      for (const word of text.split(' ')) {
        const isRight = word.startsWith(text.slice(0, 2)) && word[0] === relative(this.backEnd.vault, path)[0];
        if (!isRight) this.fail(`${word} got into ${path}`);
      }
    }
  }

  /** At the end of the day, all words are on the disk or offered the next time, and nothing else is. */
  checkWords(): void {
    const offered = this.backEnd.offeredAfterStart();
    const texts = [...this.onDisk(), ...offered];
    this.checkTexts(texts);
    const onDisk = wordsOf(...this.textsOnDisk());
    for (const { path, text } of offered) {
      if (this.textsOnDisk().includes(text)) this.fail(`offered, though it is on the disk: ${path}: ${text}`);
      // Two drafts of a document have words in common, and only one of them may have been thrown away.
      const unsaved = text.split(' ').filter((word) => !onDisk.has(word));
      const isUnwanted = unsaved.length > 0 && unsaved.every((word) => this.discarded.has(word));
      if (isUnwanted) this.fail(`thrown away, and offered again: ${path}: ${text}`);
    }
    for (const { text } of texts) {
      const id = text.slice(0, 2);
      // Another window may save what was still unsaved there.
      if (this.deleted.has(id) && !this.changedElsewhere.has(id)) this.fail(`deleted, and back again: ${text}`);
    }
    const kept = wordsOf(...texts.map(({ text }) => text));
    const lost = [...this.words.keys()].filter((word) => !kept.has(word) && !this.deleted.has(word.slice(0, 2)));
    if (lost.length > 0) this.fail(`lost: ${lost}`);
  }

  fail(what: string): never {
    const line = ({ path, text }: Text) => `${path}: ${text}`;
    const texts = [...this.onDisk().map(line), 'drafts:', ...this.backEnd.storedDrafts().map(line)];
    throw new Error([what, ...texts, ...this.backEnd.log].join('\n'));
  }
}

const wordsOf = (...texts: string[]) => new Set(texts.flatMap((text) => text.split(' ')));

function unsavedWords({ content, savedContent }: { content: string; savedContent: string }): string[] {
  const saved = wordsOf(savedContent);
  return content.split(' ').filter((word) => !saved.has(word));
}
