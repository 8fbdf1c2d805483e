/*
 * Acts as Electron's window class on top of a browser window that is controlled over the DevTools
 * protocol. The first load opens the real window and later loads navigate in it. Changes to the
 * window run one after another in a queue that begins once the page's session is there. News from
 * the page comes back through `receive` and updates the state and the focus, and `noteClosed`
 * takes the window out of the shared set and tells the application.
 */
import { pathToFileURL } from 'node:url';
import type { BrowserWindowConstructorOptions } from 'electron';
import { app, handleClosedWindow } from './app.ts';
import { EMPTY_PAGE, openAppWindow, sendToBrowser } from './chromium.ts';
import { clickMenuItem } from './menu.ts';
import { openWindows } from './open-windows.ts';
import { createEvent, failOnUnknownParts, refuseUnknownKeys, StrictEmitter } from './strict.ts';
import { WebContents } from './web-contents.ts';

/**
 * These names are sent to the browser as `windowState`, so they must be the ones that the protocol
 * knows.
 */
type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

const knownOptions = [
  'width',
  'height',
  'minWidth',
  'minHeight',
  'title',
  'icon',
  'backgroundColor',
  'transparent',
  'titleBarStyle',
  'trafficLightPosition',
  'autoHideMenuBar',
  'webPreferences',
];
const knownPreferences = [
  'preload',
  'contextIsolation',
  'nodeIntegration',
  'sandbox',
  'additionalArguments',
];

const CLOSE_PATIENCE_MS = 2000;

/**
 * Shared by all windows, so at most one of them has the focus.
 */
let focused: BrowserWindow | null = null;

export class BrowserWindow extends StrictEmitter {
  readonly webContents: WebContents;
  private readonly options: BrowserWindowConstructorOptions;
  /**
   * The object that `failOnUnknownParts` returned and that callers hold. `openWindows` and
   * `focused` contain this one, so comparisons and removals must use it and not `this`.
   */
  private readonly self: BrowserWindow;
  /**
   * Undefined until the browser has opened the window, so `isShownIn` matches no target before
   * that.
   */
  private targetId: string | undefined;
  /**
   * Set by the first `loadURL` and not reset, so it tells whether the real window has been asked
   * for, not whether it is still opening.
   */
  private isOpening = false;
  private isClosed = false;
  private state: State = 'normal';
  /** The last change of the window, so that the next one waits for it. */
  private changes: Promise<unknown>;

  static getAllWindows = () => [...openWindows];
  static getFocusedWindow = () => focused;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super([
      'close',
      'closed',
      'focus',
      'leave-full-screen',
      // These events never occur here: the first is for hidden windows, the second for Windows.
      'ready-to-show',
      'query-session-end',
    ]);
    // This and the checks below come before `openWindows.add`, so a refused window isn't counted
    // as open.
    if (!app.isReady()) throw new Error('Cannot create BrowserWindow before app is ready');
    const { webPreferences = {} } = options;
    refuseUnknownKeys('BrowserWindow', options, knownOptions);
    refuseUnknownKeys('webPreferences', webPreferences, knownPreferences);
    if (webPreferences.contextIsolation === false || webPreferences.nodeIntegration) {
      throw new Error('Pages with access to the runtime are not built in sandbox/desktop');
    }
    this.options = options;
    this.webContents = failOnUnknownParts(
      'WebContents',
      new WebContents({
        title: options.title ?? app.name,
        ...(options.backgroundColor && { backgroundColor: options.backgroundColor }),
        webPreferences,
        onWindowNews: (kind, detail) => this.receive(kind, detail),
        // Counted at each call, so listeners that are added after the window was created are
        // noticed too.
        isCloseWatched: () => this.listenerCount('close') > 0,
        mayClose: () => this.mayClose(),
      }),
    );
    // A session that fails must not leave the queue rejected.
    this.changes = this.webContents.session.catch(() => {});
    this.self = failOnUnknownParts('BrowserWindow', this);
    openWindows.add(this.self);
    // A window opens even if nothing is loaded in it. The delay lets a `loadURL` right after the
    // constructor come first, so that its page is the one that opens.
    setImmediate(() => {
      if (!this.isOpening) this.loadURL('about:blank').catch(() => {});
    });
    // biome-ignore lint/correctness/noConstructorReturn: every use must pass the check for unknown parts
    return this.self;
  }

  loadURL(url: string) {
    if (this.isOpening) return this.webContents.load(url, () => this.webContents.navigate(url));
    this.isOpening = true;
    return this.webContents.load(url, () => this.open(url));
  }

  loadFile = (path: string) => this.loadURL(pathToFileURL(path).href);

  isDestroyed = () => this.isClosed;
  isMinimized = () => this.state === 'minimized';
  isMaximized = () => this.state === 'maximized';
  isFullScreen = () => this.state === 'fullscreen';

  minimize = () => this.setState('minimized');
  maximize = () => this.setState('maximized');
  unmaximize = () => this.setState('normal');
  restore = () => this.setState('normal');

  /** Leaving full screen takes a moment, as on macOS. */
  setFullScreen(wanted: boolean) {
    if (wanted) this.setState('fullscreen');
    else if (this.isFullScreen()) {
      // The state stays `fullscreen` until the browser has made the change, so `isFullScreen()` is
      // already false when the event arrives, but not earlier.
      this.change(async (windowId) => {
        await this.setWindowState(windowId, 'normal');
        this.state = 'normal';
        this.emit('leave-full-screen');
      });
    }
  }

  show() {
    if (this.isMinimized()) this.restore();
    this.focus();
  }

  focus() {
    this.change(async () => (await this.webContents.session).send('Page.bringToFront'));
  }

  setContentSize(width: number, height: number) {
    if (this.isFullScreen()) return;
    this.change((windowId) =>
      sendToBrowser('Browser.setContentsSize', { windowId, width, height }),
    );
  }

  center() {
    this.change(async (windowId) => {
      const session = await this.webContents.session;
      const { result } = await session.send('Runtime.evaluate', {
        expression: '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]',
        returnByValue: true,
      });
      const [x, y, width, height] = result.value as [number, number, number, number];
      const { bounds } = await session.send('Browser.getWindowForTarget');
      // On a screen 1920 wide that starts at 0, a window 800 wide gets (1920 - 800) / 2 = 560. One
      // wider than the screen starts at its left edge instead of outside it.
      const left = Math.round(x + Math.max(0, width - (bounds.width ?? 0)) / 2);
      const top = Math.round(y + Math.max(0, height - (bounds.height ?? 0)) / 2);
      await session.send('Browser.setWindowBounds', { windowId, bounds: { left, top } });
    });
  }

  /** Does nothing, since the menu bar is never shown and only its shortcuts work. */
  setMenuBarVisibility(_isVisible: boolean) {}

  close() {
    this.askToClose();
  }

  destroy() {
    // Neither the `close` listeners nor the page are asked, so nothing can refuse, but the step
    // still waits for its turn in the queue.
    this.change(() => sendToBrowser('Target.closeTarget', { targetId: this.targetId as string }));
  }

  // Used by the end of the application and by the browser

  /** Closes the window. Resolves to false when the page refuses to close. */
  async askToClose() {
    if (!this.mayClose()) return false;
    // Both outcomes are watched before the page is asked to close, so a quick answer isn't missed.
    // The first one settles the promise and a later one has no effect.
    const closed = new Promise<boolean>((done) => {
      this.once('closed', () => done(true));
      this.webContents.onceStaying(() => done(false));
    });
    this.change(async () => {
      // A page that has crashed or is busy doesn't answer, so the window is then closed by force.
      const impatience = setTimeout(() => this.destroy(), CLOSE_PATIENCE_MS);
      // The timer stops on either answer, so a page that chose to stay isn't closed by force
      // afterwards.
      closed.finally(() => clearTimeout(impatience));
      this.webContents.leave();
      (await this.webContents.session).send('Page.close').catch(() => {});
    });
    return closed;
  }

  isShownIn = (targetId: string) => this.targetId === targetId;

  noteClosed() {
    // A repeated notice is ignored, so `closed` is emitted once.
    if (this.isClosed) return;
    this.isClosed = true;
    this.webContents.destroy();
    // The window must be out of the set before `handleClosedWindow` runs, because that looks at
    // the size of the set to find the last window.
    openWindows.delete(this.self);
    if (focused === this.self) focused = null;
    this.emit('closed');
    handleClosedWindow();
  }

  private mayClose() {
    const event = createEvent();
    this.emit('close', event);
    // The answer is read right after the event, so a listener must prevent closing while it runs,
    // not later.
    return !event.defaultPrevented;
  }

  private async open(url: string) {
    const { width = 800, height = 600 } = this.options;
    const opened = openAppWindow(app.getPath('userData'), EMPTY_PAGE, { width, height });
    const target = await opened.catch((error) => {
      // Without a window the application can't go on, so it ends with code 1, and `target` is then
      // undefined.
      console.error('No window could be opened. The browser says:', error.message);
      app.exit(1);
    });
    if (!target) return;
    this.targetId = target.id;
    // The browser opens a further window in the size of the others, so the size is set again.
    this.change((windowId) =>
      sendToBrowser('Browser.setWindowBounds', { windowId, bounds: { width, height } }),
    );
    // Attaching fails when the window was closed before its page has loaded.
    await this.webContents.attach(target, url).catch(() => {});
  }

  private setState(state: State) {
    // The old state is kept for the queued step, since `this.state` changes at once. From
    // `maximized` to `fullscreen`, the browser gets `normal` first and then `fullscreen`.
    const before = this.state;
    this.state = state;
    this.change(async (windowId) => {
      // The browser can only change from one special state to another through the normal one.
      if (before !== 'normal' && state !== 'normal') await this.setWindowState(windowId, 'normal');
      await this.setWindowState(windowId, state);
    });
  }

  private setWindowState = (windowId: number, windowState: State) =>
    sendToBrowser('Browser.setWindowBounds', { windowId, bounds: { windowState } });

  private change(run: (windowId: number) => Promise<unknown>) {
    // Each change is chained to the one before it. Errors are dropped at the end of each link, so
    // one failed change doesn't stop those after it.
    this.changes = this.changes
      .then(async () => {
        const session = await this.webContents.session;
        const { windowId } = await session.send('Browser.getWindowForTarget');
        await run(windowId);
      })
      // Fails when the window is closed during the change.
      .catch(() => {});
  }

  private receive(kind: 'focus' | 'bounds' | 'shortcut', detail: unknown) {
    if (kind === 'shortcut') clickMenuItem(detail as number, this.self);
    else if (kind === 'focus') this.noteFocus(detail as boolean);
    else {
      // The bounds are read in the queue, after the changes that are already waiting, so that the
      // state isn't taken from the middle of one.
      this.change(async (windowId) => {
        const session = await this.webContents.session;
        const { bounds } = await session.send('Browser.getWindowForTarget');
        this.state = bounds.windowState ?? 'normal';
        // A minimum size matters only for a normal window; the other states set their own size.
        if (this.state === 'normal') await this.keepSmallestSize(windowId, bounds);
      });
    }
  }

  private async keepSmallestSize(windowId: number, { width = 0, height = 0 }) {
    const { minWidth = 0, minHeight = 0 } = this.options;
    if (width >= minWidth && height >= minHeight) return;
    // Only the side that is too small grows: with a minimum of 600 by 400, a window of 500 by 700
    // becomes 600 by 700. A second call with that size returns above, so this doesn't repeat.
    const bounds = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
    await sendToBrowser('Browser.setWindowBounds', { windowId, bounds });
  }

  private noteFocus(isFocused: boolean) {
    if (isFocused && focused !== this.self) {
      focused = this.self;
      this.emit('focus');
    } else if (!isFocused && focused === this.self) focused = null;
  }
}
