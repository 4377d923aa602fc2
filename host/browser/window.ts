import type { FromPage } from '#shared/page-channel';
import type { HostWindow, WindowNotices, WindowOptions } from '../index';
import { Notices } from '../notices';
import { serveAssets } from './assets';
import type { OpenedPage } from './browser';
import { type BridgeScripts, PageLink, type PageSender } from './page-link';
import type { Session } from './pipe';

/** What every window needs of its host. */
export interface Surroundings {
  readonly pageAddress: string;
  /** The folder of the built pages; null when a development server has them. */
  readonly pageFolder: string | null;
  readonly scripts: BridgeScripts;
  openPage(blank: { title: string; background: string; width: number; height: number }): Promise<OpenedPage>;
  request(window: HostWindow, fromMainFrame: boolean, channel: string, sent: unknown): Promise<unknown>;
  /** The window has just been destroyed. */
  closed(window: HostWindow): void;
}

type FrameState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

interface Bounds {
  width: number;
  height: number;
  windowState: FrameState;
}

/**
 * A window of the application: a page in a browser window of its own. It answers at once;
 * what it is asked before the browser has opened it waits its turn.
 *
 * The browser shows every window from its first moment, in its background colour, and with the
 * system's title bar. So "hidden" only means that nobody was told yet, and the operations
 * that colour or hide parts of a frame have nothing to do.
 */
export class BrowserWindow implements HostWindow {
  isDestroyed = false;
  isVisible = false;
  hasCrashed = false;
  #state: FrameState = 'normal';
  #title: string;
  #route: string | undefined;
  #isReady = false;
  /** The next unload is the host's own doing. */
  #mayUnload = false;
  #page: Promise<OpenedPage>;
  #link: PageLink | null = null;
  #stopListening: (() => void)[] = [];
  readonly #notices = new Notices<WindowNotices>();
  #allows: (address: string) => boolean = () => true;
  #newWindow: (address: string) => void = () => {};

  constructor(
    private readonly options: WindowOptions,
    readonly id: number,
    readonly pageId: number,
    private readonly around: Surroundings,
  ) {
    this.#title = options.title;
    this.#page = this.#open();
  }

  get isMinimized(): boolean {
    return this.#state === 'minimized';
  }

  get isMaximized(): boolean {
    return this.#state === 'maximized';
  }

  on: HostWindow['on'] = (notice, listener) => this.#notices.on(notice, listener);

  load(route?: string): void {
    this.#route = route;
    const address = route === undefined ? this.around.pageAddress : `${this.around.pageAddress}#${route}`;
    void this.#send<{ errorText?: string }>('Page.navigate', { url: address }).then((result) => {
      if (result?.errorText) this.#notices.emit('load-failed');
    });
  }

  send(channel: string, payload?: unknown): void {
    this.#link?.post({ kind: 'event', channel, payload });
  }

  show(): void {
    if (this.isDestroyed || this.isVisible) return;
    this.isVisible = true;
    this.#notices.emit('shown');
  }

  focus(): void {
    void this.#send('Page.bringToFront');
  }

  minimize(): void {
    void this.#setState('minimized');
  }

  maximize(): void {
    void this.#setState('maximized');
  }

  restore(): void {
    void this.#setState('normal');
  }

  setAlwaysOnTop(): void {}
  setTitleBarOverlay(): void {}
  setMenuBar(): void {}

  setTitle(title: string): void {
    this.#title = title;
    void this.#applyTitle();
  }

  close(): void {
    if (!this.isDestroyed && this.#notices.ask('close')) this.destroy();
  }

  destroy(): void {
    if (this.isDestroyed) return;
    void this.#page.then(({ browser, targetId }) => browser.send('Target.closeTarget', { targetId })).catch(() => {});
    this.#gone();
  }

  allowNavigation(allows: (address: string) => boolean): void {
    this.#allows = allows;
  }

  onNewWindow(asked: (address: string) => void): void {
    this.#newWindow = asked;
  }

  /** After the browser has ended: the same window once more, where it was. */
  reopen(): void {
    this.hasCrashed = true;
    this.#notices.emit('page-gone');
    this.#page = this.#open();
    this.load(this.#route);
  }

  async #open(): Promise<OpenedPage> {
    for (const stop of this.#stopListening) stop();
    const { background, width, height } = this.options;
    const page = await this.around.openPage({ title: this.#title, background, width, height });
    const { session, browser, targetId } = page;
    this.#stopListening = [
      browser.on('Target.targetDestroyed', (target) => {
        if (target.targetId === targetId) this.#gone();
      }),
      browser.on('Target.targetCrashed', (target) => {
        if (target.targetId === targetId) this.#crashed();
      }),
    ];
    session.on('Page.domContentEventFired', () => this.#applyTitle());
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#unloadAsked(session);
    });
    this.#link = new PageLink(session, targetId, (message, sender) => this.#receive(message, sender));
    const { scripts, pageAddress, pageFolder } = this.around;
    await Promise.all([
      session.send('Page.enable'),
      this.#link.connect(scripts, { platform: process.platform, origin: new URL(pageAddress).origin }),
      pageFolder && serveAssets(session, pageFolder),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    this.hasCrashed = false;
    return page;
  }

  /** Whatever is asked of a window that is gone has no effect and no answer. */
  async #send<T>(method: string, params?: object): Promise<T | null> {
    try {
      const { session } = await this.#page;
      return await session.send<T>(method, params);
    } catch {
      return null;
    }
  }

  #gone(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    for (const stop of this.#stopListening) stop();
    this.#link = null;
    this.#notices.emit('closed');
    this.around.closed(this);
  }

  #crashed(): void {
    this.hasCrashed = true;
    this.#notices.emit('page-gone');
  }

  /** The person closes the window, or the host itself leads the page elsewhere. */
  #unloadAsked(session: Session): void {
    const accept = this.#mayUnload;
    this.#mayUnload = false;
    session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    if (!accept) this.close();
  }

  /** Without a gesture in the new document, the browser would close the window without asking it. */
  #applyTitle(): Promise<unknown> {
    const expression = `document.title = ${JSON.stringify(this.#title)}`;
    return this.#send('Runtime.evaluate', { expression, userGesture: true });
  }

  #receive(message: FromPage, sender: PageSender): void {
    switch (message.kind) {
      case 'request':
        this.around.request(this, sender.fromMainFrame, message.channel, message.sent).then(
          (value) => sender.post({ kind: 'answer', id: message.id, value }),
          (error) => sender.post({ kind: 'failure', id: message.id, message: messageOf(error) }),
        );
        break;
      case 'path':
        sender.takePath(message.id).then(
          (value) => sender.post({ kind: 'answer', id: message.id, value }),
          (error) => sender.post({ kind: 'failure', id: message.id, message: messageOf(error) }),
        );
        break;
      case 'navigate':
        if (!sender.fromMainFrame || !this.#allows(message.address)) break;
        this.#mayUnload = true;
        void this.#send('Page.navigate', { url: message.address });
        break;
      case 'new-window':
        if (sender.fromMainFrame) this.#newWindow(message.address);
        break;
      case 'painted':
        if (!this.#isReady) this.#notices.emit('ready');
        this.#isReady = true;
        break;
      case 'window-changed':
        void this.#readState();
        break;
    }
  }

  async #setState(windowState: FrameState): Promise<void> {
    const { windowId } = (await this.#send<{ windowId: number }>('Browser.getWindowForTarget')) ?? {};
    await this.#send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
    await this.#readState();
  }

  /** The browser tells no change of a window's frame, so it is asked whenever the page sees one. */
  async #readState(): Promise<void> {
    const found = await this.#send<{ windowId: number; bounds: Bounds }>('Browser.getWindowForTarget');
    if (!found || this.isDestroyed) return;
    const { windowId, bounds } = found;
    const was = this.#state;
    this.#state = bounds.windowState;
    if (was !== 'maximized' && this.isMaximized) this.#notices.emit('maximized');
    if (was === 'maximized' && !this.isMaximized) this.#notices.emit('unmaximized');

    const { minWidth, minHeight } = this.options;
    if (this.#state === 'normal' && (bounds.width < minWidth || bounds.height < minHeight)) {
      const width = Math.max(bounds.width, minWidth);
      const height = Math.max(bounds.height, minHeight);
      await this.#send('Browser.setWindowBounds', { windowId, bounds: { width, height } });
    }
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
