/*
 * Provides the application object and drives the life of the process from start to exit. Loading
 * the module starts a timer that keeps the process alive, and the ready event follows once the
 * importing modules have loaded. Closed windows and signals lead to `quit`, which asks the windows
 * first and then calls `exit`, which closes the browser, starts any planned relaunches and ends
 * the process. The state, the lock and the registered schemes are module variables, shared by the
 * class and the functions below it.
 */
import { spawn } from 'node:child_process';
import type { RelaunchOptions } from 'electron';
import { closeChromium, switches } from './chromium.ts';
import { openWindows } from './open-windows.ts';
import { findApplication, findResources, pathsOf } from './paths.ts';
import { takeInstanceLock } from './single-instance.ts';
import { createEvent, failOnUnknownParts, refuseUnknownKeys, StrictEmitter } from './strict.ts';

const application = findApplication();
const resourcesPath = findResources(application.folder);
const startFolder = process.cwd();
const outsideSchemes = new Map<string, string[]>();
const chosenPaths = new Map<string, string>();
let name = application.package.productName ?? application.package.name ?? 'Application';
let lock: ReturnType<typeof takeInstanceLock>;
/** The commands that start the application again. */
const relaunches: string[][] = [];
/**
 * A refused quit goes back to the state before it, while `ended` is final.
 */
let state: 'starting' | 'ready' | 'quitting' | 'ended' = 'starting';

Object.assign(process, resourcesPath ? { resourcesPath } : { defaultApp: true });
// Keeps the process running until it is told to quit, also without windows, as Electron does.
const keepRunning = setInterval(() => {}, 2 ** 30);

class App extends StrictEmitter {
  readonly isPackaged = resourcesPath !== undefined;
  readonly commandLine = failOnUnknownParts('app.commandLine', {
    appendSwitch(name: string, value?: string) {
      // A switch added after the start is ignored without an error, unlike the two methods below,
      // which throw.
      if (state === 'starting') switches.set(name, value);
    },
    hasSwitch: (name: string) => switches.has(name),
  });

  get name() {
    return name;
  }
  set name(value: string) {
    name = value;
  }
  getName = () => name;
  setName = (value: string) => {
    name = value;
  };
  getVersion = () => application.package.version ?? '0.0.0';
  getAppPath = () => application.folder;

  getPath(wanted: string) {
    // A path set with `setPath` wins. The others are worked out from the current name on each
    // call, so changing the name can move them.
    const path = chosenPaths.get(wanted) ?? pathsOf(name)[wanted];
    if (!path) throw new Error(`Failed to get '${wanted}' path`);
    return path;
  }
  setPath(name: string, path: string) {
    chosenPaths.set(name, path);
  }

  isReady = () => state !== 'starting';
  /**
   * `ready` is declared further down, which works because it is read only when the method is
   * called.
   */
  whenReady = () => ready.promise;

  disableHardwareAcceleration() {
    if (state !== 'starting') {
      throw new Error('app.disableHardwareAcceleration() can only be called before app is ready');
    }
    switches.set('disable-gpu', undefined);
  }

  disableDomainBlockingFor3DAPIs() {
    if (state !== 'starting') {
      throw new Error(
        'app.disableDomainBlockingFor3DAPIs() can only be called before app is ready',
      );
    }
    switches.set('disable-gpu-process-crash-limit', undefined);
  }

  requestSingleInstanceLock(additionalData: object | null = null) {
    // While the lock is held, a repeated request keeps it and returns true. News of a second
    // launch waits for `ready`, so listeners don't get `second-instance` before the `ready` event.
    lock ??= takeInstanceLock(this.getPath('userData'), additionalData, (launch) => {
      const { argv, workingFolder } = launch;
      ready.promise.then(() =>
        this.emit('second-instance', createEvent(), argv, workingFolder, launch.additionalData),
      );
    });
    return lock !== undefined;
  }
  hasSingleInstanceLock = () => lock !== undefined;
  releaseSingleInstanceLock() {
    lock?.release();
    lock = undefined;
  }

  /**
   * Registers a URL scheme. A link with it, opened in the outside browser, starts the program a
   * second time.
   */
  setAsDefaultProtocolClient(scheme: string, program = process.execPath, args?: string[]) {
    const own = args ?? process.argv.slice(1).filter((arg) => !arg.startsWith(`${scheme}://`));
    outsideSchemes.set(scheme, [program, ...process.execArgv, ...own]);
    return true;
  }

  quit() {
    if (state === 'quitting' || state === 'ended') return;
    const before = createEvent();
    this.emit('before-quit', before);
    // The state has not changed yet, so a listener that prevents this leaves nothing to undo.
    if (before.defaultPrevented) return;
    const wasReady = state === 'ready';
    state = 'quitting';
    // All windows are asked at the same time, and one refusal is enough to stay. Without windows,
    // `every` is true for the empty list and the application goes on to `will-quit`.
    Promise.all([...openWindows].map((window) => window.askToClose())).then((answers) => {
      const last = createEvent();
      if (answers.every(Boolean)) this.emit('will-quit', last);
      if (answers.every(Boolean) && !last.defaultPrevented) this.exit(0);
      else state = wasReady ? 'ready' : 'starting';
    });
  }

  /** Starts the application again once it has ended. */
  relaunch(options: RelaunchOptions = {}) {
    refuseUnknownKeys('app.relaunch', options, ['args', 'execPath']);
    const { execPath, args = process.argv.slice(1) } = options;
    // The command is only stored here and runs in `exit`. Node's own flags are added only when the
    // same program is started again, since another one may not know them.
    relaunches.push(
      execPath ? [execPath, ...args] : [process.execPath, ...process.execArgv, ...args],
    );
  }

  /**
   * Ends without asking the windows and without `before-quit` or `will-quit`. The state is set
   * first, so windows that close along with the browser don't trigger `window-all-closed`.
   */
  exit(code = 0) {
    if (state === 'ended') return;
    state = 'ended';
    this.emit('quit', createEvent(), code);
    clearInterval(keepRunning);
    // The lock is released before the new processes start, so that they can take it. They start
    // once `closeChromium` has settled, even if it failed.
    lock?.release();
    closeChromium().finally(() => {
      for (const [program = '', ...args] of relaunches) {
        spawn(program, args, { cwd: startFolder, stdio: 'ignore', detached: true });
      }
      process.exit(code);
    });
  }
}

const ready = Promise.withResolvers<void>();
export const app = failOnUnknownParts(
  'app',
  new App([
    'ready',
    'before-quit',
    'will-quit',
    'quit',
    'window-all-closed',
    'activate',
    'second-instance',
    'open-url',
  ]),
  ['dock'],
);

// `setImmediate` runs after all modules that import this one have been loaded.
setImmediate(() => {
  if (state !== 'starting') return;
  // The state changes before the event, so `isReady()` is already true in its listeners, and the
  // promise resolves after they have run.
  state = 'ready';
  app.emit('ready', createEvent());
  ready.resolve();
});

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => app.quit());
}

export function handleClosedWindow() {
  // During a quit the state is no longer `ready`, so the last window to close doesn't start
  // another one.
  if (openWindows.size > 0 || state !== 'ready') return;
  // Node's emitters return false when nobody listens, and only then does closing the last window
  // quit the application.
  if (!app.emit('window-all-closed')) app.quit();
}

export const outsideSchemeNames = () => [...outsideSchemes.keys()];

/** Starts the program with a link of its registered scheme, as an operating system does. */
export function startWithLink(link: string) {
  const scheme = link.slice(0, link.indexOf(':')).toLowerCase();
  const [program, ...args] = outsideSchemes.get(scheme) ?? [];
  if (!program) return;
  // The link goes last, after the registered arguments. A link with an unregistered scheme has
  // returned before this.
  spawn(program, [...args, link], { cwd: startFolder, stdio: 'inherit' });
}
