/*
 * Controls one browser page through a DevTools session and offers it to the application as an
 * event emitter shaped like Electron's. `attach` supplies the session, installs the page script
 * and starts the first navigation; methods called earlier wait on the `attached` promise. From
 * then on, browser events update the current address, the loading promise and the script context,
 * and are passed on as Electron events. Messages between page and shell are encoded as text and
 * cut into parts: `tell` sends them, while `receive` joins them and `take` acts on them. Requests
 * for custom schemes are paused and redirected to the local server that `schemeAddresses`
 * describes.
 */
import { readFileSync } from 'node:fs';
import { Script } from 'node:vm';
import type { Protocol } from 'devtools-protocol/types/protocol.js';
import type { IpcMainEvent, WebPreferences } from 'electron';
import { EMPTY_PAGE, type PageTarget, untilEmptyPageIsShown } from './chromium.ts';
import type { Session } from './chromium-connection.ts';
import { answer, deliver } from './ipc-main.ts';
import { menuShortcuts } from './menu.ts';
import { preparePage } from './page-script.js';
import { createPlainData, plainData } from './plain-data.ts';
import { schemeAddresses } from './protocol.ts';
import { createEvent, failOnUnknownParts, StrictEmitter } from './strict.ts';

/**
 * Only the main frame is modelled, so `parent` is null and `top` refers to the frame itself.
 */
interface Frame {
  url: string;
  parent: null;
  top: Frame;
}

type OpenHandler = (details: { url: string }) => { action: 'allow' | 'deny' };

/**
 * The callbacks let the page report to its window and ask it for decisions without knowing the
 * window's type.
 */
interface Options {
  title: string;
  backgroundColor?: string;
  webPreferences: WebPreferences;
  /** Called when the page reports a change of its window. */
  onWindowNews(kind: 'focus' | 'bounds' | 'shortcut', detail?: unknown): void;
  /** Whether the application listens to the window's close event. */
  isCloseWatched(): boolean;
  /** Sends the close event to the application and returns whether the page may close. */
  mayClose(): boolean;
}

/**
 * Console types that aren't listed here, such as `log`, are reported as `info` where the table is
 * read.
 */
const consoleLevels: Record<string, string> = {
  warning: 'warning',
  error: 'error',
  assert: 'error',
  debug: 'debug',
};
/**
 * The size of one part of a message. The browser ends at more than 100 MB, and each message blocks
 * the page.
 */
const PART_LENGTH = 2 ** 20;
let lastId = 0;

export class WebContents extends StrictEmitter {
  readonly id = ++lastId;
  readonly mainFrame: Frame;
  private readonly options: Options;
  /**
   * The random name under which the page and the shell exchange messages, so that the page's
   * scripts can't guess it.
   */
  private readonly binding = `_${crypto.randomUUID().replaceAll('-', '')}`;
  /**
   * Settles once: `attach` resolves it and `destroy` rejects it. Everything that needs the session
   * waits for it, which keeps commands given before the attachment.
   */
  private readonly attached = Promise.withResolvers<Session>();
  private targetId = '';
  /**
   * The script context that has said `hello`. It is undefined between pages and after a crash, and
   * `tell` drops messages as long as it is.
   */
  private context: Protocol.Runtime.ExecutionContextId | undefined;
  /** The current or last loading of a page. */
  private loading = Promise.withResolvers<void>();
  /**
   * True from the start, because the first `loading` promise is already pending. `startLoading`
   * therefore keeps that promise for the first page, and those who wait on it early aren't left
   * behind.
   */
  private isLoading = true;
  private wantedUrl = '';
  /**
   * Set while the browser shows its own error page, whose load event must not count as a
   * successful load.
   */
  private showsError = false;
  private openHandler: OpenHandler = () => ({ action: 'allow' });
  /**
   * A queue: `Page.windowOpen` adds addresses at the end and `decideOnOpened` takes them from the
   * front, so the opened pages must be decided on in the order of those events.
   */
  private readonly openedAddresses: string[] = [];
  /**
   * The address that the main frame last asked to go to by itself. `answerRequest` compares it
   * with the paused request to tell the page's navigations from the application's.
   */
  private requestedUrl: string | undefined;
  private readonly stayListeners: (() => void)[] = [];
  /**
   * Filled in `attach` before the listeners and the page script are set up, as both read it.
   */
  private schemes: Awaited<ReturnType<typeof schemeAddresses>> = [];
  /** The parts received so far of a message that isn't complete. */
  private unfinished = { context: 0, text: '' };
  private isGone = false;
  /** Whether the application itself is closing the page or loading another. */
  private isLeaving = false;

  constructor(options: Options) {
    super([
      'dom-ready',
      'did-finish-load',
      'did-start-navigation',
      'will-navigate',
      'render-process-gone',
      'console-message',
      'preload-error',
      // This event never occurs here, since text fields have the browser's own menu.
      'context-menu',
    ]);
    this.options = options;
    // The cast is needed because `top` can only be set once the object exists.
    const frame = { url: '', parent: null } as Frame;
    frame.top = frame;
    this.mainFrame = failOnUnknownParts('WebFrameMain', frame);
    // Either promise may be rejected while nobody waits on it, which Node would treat as an
    // unhandled rejection. The empty handlers prevent that, and callers who await the promises
    // still get the error.
    this.attached.promise.catch(() => {});
    this.loading.promise.catch(() => {});
  }

  getURL = () => this.mainFrame.url;
  isDestroyed = () => this.isGone;

  /**
   * The message goes to the page that is present now. If none has said `hello` yet, it is dropped
   * and not kept for the next one.
   */
  send(channel: string, ...args: unknown[]) {
    this.tell(['event', channel, args], this.context);
  }

  /**
   * `leave` comes first, so that the page's `beforeunload` dialog doesn't send the close event to
   * the application.
   */
  reload() {
    this.leave();
    this.command((session) => session.send('Page.reload'));
  }

  reloadIgnoringCache() {
    this.leave();
    this.command((session) => session.send('Page.reload', { ignoreCache: true }));
  }

  setWindowOpenHandler(handler: OpenHandler) {
    this.openHandler = handler;
  }

  /**
   * Waits until the present loading has ended, even in failure, and then evaluates the code.
   * Simple values come back directly; objects are first encoded inside the page and decoded here.
   */
  async executeJavaScript(code: string, userGesture = false) {
    const session = await this.attached.promise;
    await this.loading.promise.catch(() => {});
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: code,
      awaitPromise: true,
      userGesture,
      replMode: false,
    });
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails;
      // Keeps the message without the stack, so "Error: no file\n    at run" becomes "Error: no
      // file".
      throw new Error(exception?.description?.split('\n    at ')[0] ?? text);
    }
    // Only values that stay in the page as objects have an `objectId`. The second call runs with
    // such an object as `this` and returns its encoded text.
    if (!result.objectId) return result.value;
    const copied = await session.send('Runtime.callFunctionOn', {
      objectId: result.objectId,
      functionDeclaration: `function () {
        return (${createPlainData})({ toBase64: (bytes) => bytes.toBase64() }).encode(this);
      }`,
      returnByValue: true,
    });
    if (copied.exceptionDetails) throw new Error('An object could not be cloned.');
    return plainData.decode(copied.result.value);
  }

  // Used by the window and the menu

  get session() {
    return this.attached.promise;
  }

  /** Runs a function of page-script.js in the page, with plain JSON values. */
  async callInPage(run: (...args: never[]) => unknown, ...args: unknown[]) {
    const session = await this.attached.promise;
    await this.loading.promise.catch(() => {});
    // The browser's clipboard works only in a page with focus, while Electron's always works.
    const focus = (enabled: boolean) =>
      session.send('Emulation.setFocusEmulationEnabled', { enabled });
    await focus(true);
    // The function travels as source text, so it can't use variables of its module; what it needs
    // must come through `args`. The context is read only here, after the waiting, since a new page
    // brings a new one.
    const call = session.send('Runtime.callFunctionOn', {
      executionContextId: this.context as number,
      functionDeclaration: `${run}`,
      arguments: args.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    // The focus emulation ends even when the call fails, or the page would go on believing that it
    // has the focus.
    const { result, exceptionDetails } = await call.finally(() => focus(false));
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  showShortcuts() {
    this.tell(['shortcuts', menuShortcuts()], this.context);
  }

  ignoreInput(ignore: boolean) {
    this.command((session) => session.send('Input.setIgnoreInputEvents', { ignore }));
  }

  /** Calls the listener when the page refuses to be closed. */
  onceStaying(listener: () => void) {
    this.stayListeners.push(listener);
  }

  /** Opens a page and resolves when it has loaded. */
  async load(url: string, open: () => Promise<unknown>) {
    // `URL` normalises the address, for example by adding the slash after a bare host, so that
    // `noteDocument` can compare it with the form that the browser reports.
    this.wantedUrl = new URL(url).href;
    // The promise is taken before `open` runs, as the loading may end, or another may begin,
    // before `open` returns.
    const { promise } = this.startLoading();
    await open();
    await promise;
  }

  /**
   * Notes that the application itself ends the present page, so that the close event isn't sent.
   */
  leave() {
    this.isLeaving = true;
  }

  async navigate(url: string) {
    this.leave();
    const session = await this.attached.promise;
    // A navigation that fails at once is reported in the reply and not as an exception, so the
    // waiting `load` has to be rejected by hand.
    const { errorText } = await session.send('Page.navigate', { url });
    if (errorText) this.finishLoading(new Error(`${errorText} loading '${url}'`));
  }

  /**
   * Calling it again does nothing. Rejecting `attached` has an effect only if the page was never
   * attached; a pending `load` is rejected in both cases.
   */
  destroy() {
    if (this.isGone) return;
    this.isGone = true;
    const error = new Error('The window was closed');
    this.attached.reject(error);
    this.finishLoading(error);
  }

  /**
   * The context is cleared before the event, so a message that a listener sends to the crashed
   * page is dropped. Any status other than `killed` and `oom` is reported as `crashed`.
   */
  noteCrash(status: string, exitCode: number) {
    this.context = undefined;
    const reason = status === 'killed' || status === 'oom' ? status : 'crashed';
    this.emit('render-process-gone', createEvent(), { reason, exitCode });
  }

  /** Whether a page that this one has opened may stay. */
  decideOnOpened() {
    const url = this.openedAddresses.shift() ?? 'about:blank';
    return this.openHandler({ url }).action === 'allow';
  }

  /**
   * Connects the object to its browser page and opens the first address. The listeners are added
   * before any command is sent, so that no event caused by these commands is missed.
   */
  async attach({ id, session }: PageTarget, url: string) {
    this.targetId = id;
    this.schemes = await schemeAddresses();
    this.listenTo(session);
    const { backgroundColor } = this.options;
    // The commands are sent in order without waiting for each reply. The one that lets the page
    // run comes last, so the binding, the page script and the pausing of requests are requested
    // before it. Documents are paused for `will-navigate`, and addresses of custom schemes for
    // their redirection.
    const ready = [
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Runtime.addBinding', { name: this.binding }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.scriptText() }),
      session.send('Fetch.enable', {
        patterns: [
          { resourceType: 'Document' },
          ...this.schemes.map(({ prefix }) => ({ urlPattern: `${prefix}*` })),
        ],
      }),
      ...(backgroundColor
        ? [
            session.send('Emulation.setDefaultBackgroundColorOverride', {
              color: toRgba(backgroundColor),
            }),
          ]
        : []),
      // Electron grants these permissions to its own page without asking.
      session.send('Browser.grantPermissions', {
        origin: new URL(url).origin === 'null' ? 'file:///' : new URL(url).origin,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite', 'audioCapture'],
      }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ];
    // Releases the commands that were waiting. They run after the setup commands above have been
    // issued.
    this.attached.resolve(session);
    await Promise.all(ready);
    await untilEmptyPageIsShown(id);
    await this.navigate(url);
    // Nobody shall go back to the empty page.
    this.loading.promise.then(() => session.send('Page.resetNavigationHistory')).catch(() => {});
  }

  /**
   * Records the document that the main frame now shows. `unreachableUrl` is present only on the
   * browser's error page; if it is the address that `load` asked for, that loading fails.
   */
  private noteDocument({ url, urlFragment = '', unreachableUrl }: Protocol.Page.Frame) {
    this.mainFrame.url = url + urlFragment;
    this.showsError = unreachableUrl !== undefined;
    if (unreachableUrl === this.wantedUrl) {
      this.finishLoading(new Error(`ERR_FAILED (-2) loading '${unreachableUrl}'`));
    }
  }

  private startLoading() {
    // A loading that is still pending is continued, so a `load` call and the navigation event it
    // causes share one promise. Only after the previous one has ended is a new one made.
    if (!this.isLoading) this.loading = Promise.withResolvers<void>();
    this.loading.promise.catch(() => {});
    this.isLoading = true;
    return this.loading;
  }

  /**
   * Settling an already settled promise has no effect, so a late call can't change the result of a
   * loading that has ended.
   */
  private finishLoading(error?: Error) {
    this.isLoading = false;
    if (error) this.loading.reject(error);
    else this.loading.resolve();
  }

  private command(run: (session: Session) => Promise<unknown>) {
    // Commands fail when the page is closed, which doesn't matter then.
    this.attached.promise.then(run).catch(() => {});
  }

  private tell(message: unknown[], context: Protocol.Runtime.ExecutionContextId | undefined) {
    // Encoded at once and not when the session is ready, so later changes to the arguments don't
    // reach the page. If encoding an answer throws, `invoke` can still catch it and send a
    // refusal.
    const text = plainData.encode(message);
    if (context === undefined) return;
    this.command(async (session) => {
      const sent = [];
      // `end` is the end of the current part and may lie beyond the text. A text of 2,500,000
      // characters gives ends of 1,048,576, 2,097,152 and 3,145,728: two full parts marked "+" and
      // a last one of 402,848 characters marked ".". A text of exactly one part length gives a
      // single "." part.
      for (let end = PART_LENGTH; end < text.length + PART_LENGTH; end += PART_LENGTH) {
        const part = (end < text.length ? '+' : '.') + text.slice(end - PART_LENGTH, end);
        sent.push(
          session.send('Runtime.callFunctionOn', {
            executionContextId: context,
            functionDeclaration:
              '(name, detail) => { dispatchEvent(new CustomEvent(name, { detail })); }',
            arguments: [{ value: this.binding }, { value: part }],
          }),
        );
      }
      await Promise.all(sent);
    });
  }

  private listenTo(session: Session) {
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === this.binding) this.receive(payload, executionContextId);
    });
    // The browser has discarded the contexts, so the old id must not be used until the next page
    // says `hello`.
    session.on('Runtime.executionContextsCleared', () => {
      this.context = undefined;
    });
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      // The empty page is only a step before the first address, so the application doesn't hear of
      // it.
      if (url === EMPTY_PAGE) return;
      const isMainFrame = frameId === this.targetId;
      // Matches both `sameDocument` and `historySameDocument`, hence the ignored case. Such
      // navigations bring no load event, so starting a loading for them would leave it pending.
      const isSameDocument = /sameDocument/i.test(navigationType);
      if (isMainFrame && !isSameDocument) this.startLoading();
      const frame = isMainFrame ? this.mainFrame : null;
      const event = createEvent({ url, isSameDocument, isMainFrame, frame });
      this.emit('did-start-navigation', event, url, isSameDocument, isMainFrame);
    });
    session.on('Page.frameRequestedNavigation', ({ frameId, url }) => {
      if (frameId === this.targetId) this.requestedUrl = url;
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      // Frames inside the page have a parent and don't change the main frame's state.
      if (frame.parentId) return;
      // The new document is in place, so the application's permission to leave is used up and the
      // next `beforeunload` asks again.
      this.isLeaving = false;
      this.noteDocument(frame);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.targetId) this.mainFrame.url = url;
    });
    session.on('Page.domContentEventFired', () => {
      // A document without a context hasn't said `hello`. This is so for the empty page, where the
      // script of `scriptText` does nothing.
      if (this.context !== undefined) this.emit('dom-ready', createEvent());
    });
    session.on('Page.loadEventFired', () => {
      // For an error page, `noteDocument` decides how the loading ends.
      if (this.context === undefined || this.showsError) return;
      this.finishLoading();
      this.emit('did-finish-load', createEvent());
    });
    session.on('Page.windowOpen', ({ url }) => this.openedAddresses.push(url));
    session.on('Page.javascriptDialogOpening', ({ type, hasBrowserHandler }) => {
      const isLeaving = type === 'beforeunload';
      // Dialogs such as alerts are left to the browser if it can show them, and accepted here
      // otherwise. `beforeunload` is always decided here.
      if (!isLeaving && hasBrowserHandler) return;
      const { isCloseWatched, mayClose } = this.options;
      // As in Electron, a page that refuses to close stays open without a question.
      const accept = !isLeaving || (isCloseWatched() && (this.isLeaving || mayClose()));
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
      // `splice` empties the list before the listeners run, so each is called once, and one that
      // registers again waits for the next refusal.
      if (!accept) for (const listener of this.stayListeners.splice(0)) listener();
    });
    session.on('Fetch.requestPaused', (request) => this.answerRequest(session, request));
    this.listenToConsole(session);
  }

  private listenToConsole(session: Session) {
    const emit = (level: string, message: string, url = '', line = 0) => {
      const details = { level, message, lineNumber: line, sourceId: url, frame: this.mainFrame };
      this.emit('console-message', createEvent(details));
    };
    let lastTime = 0;
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace, timestamp }) => {
      // A page that moves to another process reports its earlier messages again.
      if (timestamp <= lastTime) return;
      lastTime = timestamp;
      // Objects have a description but no value. The second `value` keeps null from being printed
      // as "undefined".
      const text = args.map(({ value, description }) => String(value ?? description ?? value));
      const [top] = stackTrace?.callFrames ?? [];
      // The browser counts lines from 0 and the event from 1, so 41 becomes 42. Without a stack,
      // -1 + 1 gives 0.
      emit(consoleLevels[type] ?? 'info', text.join(' '), top?.url, (top?.lineNumber ?? -1) + 1);
    });
    session.on(
      'Runtime.exceptionThrown',
      ({ exceptionDetails: { exception, text, url, lineNumber } }) =>
        emit('error', `${text} ${exception?.description ?? ''}`.trim(), url, lineNumber + 1),
    );
    session.on('Log.entryAdded', ({ entry }) => {
      const level = entry.level === 'verbose' ? 'debug' : entry.level;
      emit(level, entry.text, entry.url, entry.lineNumber);
    });
  }

  /**
   * Decides on a paused request: it is aborted if a `will-navigate` listener prevents it,
   * redirected if its scheme is a custom one, and otherwise continued. Each path must answer,
   * since the browser holds the request until then.
   */
  private async answerRequest(
    session: Session,
    { requestId, request, resourceType, frameId }: Protocol.Fetch.RequestPausedEvent,
  ) {
    const isNavigation = resourceType === 'Document' && frameId === this.targetId;
    const isFromPage = isNavigation && this.requestedUrl === request.url;
    // Cleared after one use, so that a later navigation by the application to the same address
    // isn't taken for one by the page.
    if (isNavigation) this.requestedUrl = undefined;
    try {
      const event = createEvent({ url: request.url, isMainFrame: true, frame: this.mainFrame });
      if (isFromPage) this.emit('will-navigate', event, request.url);
      if (event.defaultPrevented) {
        // The present page stays, so no other event will end the loading.
        this.finishLoading();
        await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        return;
      }
      const location = this.locationOf(request.url);
      // Status 307 makes the browser repeat the request with the same method and body at the local
      // address.
      if (location) {
        await session.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: 307,
          responseHeaders: [{ name: 'Location', value: location }],
        });
      } else await session.send('Fetch.continueRequest', { requestId });
    } catch {
      // The request was cancelled in the meantime.
    }
  }

  private locationOf(url: string) {
    const scheme = this.schemes.find(({ prefix }) => url.startsWith(prefix));
    return scheme && scheme.address + url.slice(scheme.prefix.length);
  }

  private receive(part: string, context: Protocol.Runtime.ExecutionContextId) {
    // Parts from an earlier page don't belong to this message.
    const begun = this.unfinished.context === context ? this.unfinished.text : '';
    // The first character is the mark that says whether more follows: "+ab" and then ".cd" give
    // "abcd", and only the second part passes the message on.
    const text = begun + part.slice(1);
    const isWhole = part.startsWith('.');
    this.unfinished = { context, text: isWhole ? '' : text };
    if (isWhole) this.take(text, context);
  }

  /**
   * Acts on a whole message from the page, whose first element names its kind. Unknown kinds are
   * ignored.
   */
  private take(message: string, context: Protocol.Runtime.ExecutionContextId) {
    const [kind, ...details] = plainData.decode(message) as [string, ...unknown[]];
    switch (kind) {
      case 'hello':
        this.context = context;
        break;
      case 'leave':
        this.context = undefined;
        break;
      case 'send':
        deliver(details[0] as string, this.createIpcEvent(context), details[1] as unknown[]);
        break;
      case 'invoke':
        this.invoke(context, ...(details as [number, string, unknown[]]));
        break;
      case 'preload-error':
        this.emit('preload-error', createEvent(), this.options.webPreferences.preload, details[0]);
        break;
      case 'focus':
      case 'bounds':
      case 'shortcut':
        this.options.onWindowNews(kind, details[0]);
    }
  }

  /**
   * Answers a call from the page. The id lets the page match the reply to its call, and the reply
   * goes to the context that asked, even if another page has loaded since. Of an error, only the
   * message is sent.
   */
  private async invoke(
    context: Protocol.Runtime.ExecutionContextId,
    id: number,
    channel: string,
    args: unknown[],
  ) {
    try {
      const value = await answer(channel, this.createIpcEvent(context), args);
      this.tell(['answer', id, value], context);
    } catch (error) {
      this.tell(['refusal', id, (error as Error).message], context);
    }
  }

  private createIpcEvent(context: Protocol.Runtime.ExecutionContextId) {
    const event = createEvent({ sender: this, processId: this.id, frameId: context });
    // As in Electron, the frame may be gone for a message of a page that is being left.
    const findFrame = () => (context === this.context ? this.mainFrame : null);
    // A getter, so the frame is looked up at each read: a handler that waits may find the frame
    // before and null afterwards.
    Object.defineProperty(event, 'senderFrame', { get: findFrame });
    return failOnUnknownParts('IpcMainEvent', event) as unknown as IpcMainEvent;
  }

  /**
   * Builds the script that runs at the start of each new document. The settings are fixed when
   * `attach` calls this; only the shortcuts are sent again, by `showShortcuts`.
   */
  private scriptText() {
    const { title, webPreferences } = this.options;
    const settings = {
      binding: this.binding,
      title,
      schemes: this.schemes.filter(({ isFetchable }) => isFetchable),
      shortcuts: menuShortcuts(),
      isCloseWatched: this.options.isCloseWatched(),
      process: {
        argv: [process.execPath, ...(webPreferences.additionalArguments ?? [])],
        platform: process.platform,
        arch: process.arch,
        type: 'renderer',
      },
    };
    // The settings go in as JSON, but the functions as source text, so they can't refer to
    // anything in their modules. A missing preload script becomes the literal `null`.
    return `if (location.href !== '${EMPTY_PAGE}') (${preparePage})(${JSON.stringify(settings)}, ${createPlainData}, ${this.readPreload() ?? 'null'})`;
  }

  /**
   * The preload script as the text of a function, or nothing when there is none or it can't be
   * read.
   */
  private readPreload() {
    const { preload } = this.options.webPreferences;
    if (!preload) return undefined;
    try {
      // The parameters hide the page's globals of the same names from the preload script. The line
      // break before the brace matters when the file ends in a line comment, which would otherwise
      // swallow the brace.
      const wrapped = `function (require, module, exports, process, window, self, globalThis) {${readFileSync(preload, 'utf8')}\n}`;
      // Only compiles the text without running it. A syntax error is thus caught here, where it
      // would otherwise break the whole page script.
      new Script(`(${wrapped})`, { filename: preload });
      return wrapped;
    } catch (error) {
      // Sent later, since the application adds its listener after it has created the window.
      setImmediate(() => this.emit('preload-error', createEvent(), preload, error));
      return undefined;
    }
  }
}

/**
 * Converts a hexadecimal colour to the browser's form, with channels from 0 to 255 and opacity
 * from 0 to 1. "#80ff0000" gives r 255, g 0, b 0 and an opacity of 128 / 255, about 0.5.
 */
function toRgba(color: string): Protocol.DOM.RGBA {
  const hex = color.replace('#', '');
  // With eight digits, the first two are the opacity.
  const alpha = hex.length === 8 ? Number.parseInt(hex.slice(0, 2), 16) / 255 : 1;
  // The last six digits are the colour with or without leading opacity digits. Channels that are
  // absent count as 0.
  const [r = 0, g = 0, b = 0] = (hex.slice(-6).match(/../g) ?? []).map((part) =>
    Number.parseInt(part, 16),
  );
  return { r, g, b, a: alpha };
}
