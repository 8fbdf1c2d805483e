/*
 * Takes the place of the `electron` module while the built shell runs in plain Node; run.ts
 * redirects the import here. Much of it does nothing or gives a fixed answer. What the shell does
 * is kept in the shared lists `menus`, `windows` and `opened` and in the map `handlers`, and the
 * test side then drives the shell by emitting events on these objects or calling a stored handler.
 */
import { EventEmitter } from 'node:events';

/** Just enough of the desktop runtime for the built shell to start in a plain Node process. */
export const menus: string[][] = [];
export const windows: BrowserWindow[] = [];
export const opened: string[] = [];
type Handler = (...given: unknown[]) => unknown;
/**
 * IPC channels and URL schemes share this map, so a later registration under the same name
 * replaces the earlier one.
 */
export const handlers = new Map<string, Handler>();

class App extends EventEmitter {
  name = '';
  isPackaged = false;
  commandLine = { appendSwitch: () => {} };
  disableHardwareAcceleration() {}
  disableDomainBlockingFor3DAPIs() {}
  setName(name: string) {
    this.name = name;
  }
  getAppPath = () => process.cwd();
  getPath = () => process.env.TEST_USER_DATA;
  requestSingleInstanceLock = () => true;
  whenReady = async () => {};
  /** As on a system that hands no links over. */
  setAsDefaultProtocolClient = () => false;
  /**
   * emit() runs its listeners before it returns, so isPrevented is known right after it; a
   * listener that calls preventDefault() only after an await is too late. A prevented before-quit
   * also keeps will-quit from being sent.
   */
  quit() {
    let isPrevented = false;
    const event = {
      preventDefault: () => {
        isPrevented = true;
      },
    };
    for (const name of ['before-quit', 'will-quit']) {
      this.emit(name, event);
      if (isPrevented) return;
    }
    this.exit();
  }
  exit() {
    process.exit();
  }
}
export const app = new App();

/** Windows asks the windows alone, and then ends the process. */
export function shutDown() {
  let isPrevented = false;
  const event = {
    get defaultPrevented() {
      return isPrevented;
    },
    preventDefault() {
      isPrevented = true;
    },
  };
  for (const window of windows) window.emit('query-session-end', event);
  if (!isPrevented) process.exit(1);
}

export class BrowserWindow extends EventEmitter {
  static getAllWindows = () => windows;
  static getFocusedWindow = () => windows[0];
  webContents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler: () => {},
    send: () => {},
  });
  url = '';
  options: object;
  constructor(options: object) {
    super();
    this.options = options;
    windows.push(this);
  }
  async loadURL(url: string) {
    this.url = url;
    // Fires after the code that awaited loadURL has gone on, so a listener added right after that
    // await still hears it.
    setImmediate(() => this.webContents.emit('did-finish-load'));
  }
  destroy() {
    // The window leaves the list before the event, so isDestroyed() is already true for whoever
    // listens to closed.
    windows.splice(windows.indexOf(this), 1);
    this.emit('closed');
  }
  isDestroyed = () => !windows.includes(this);
  isMinimized = () => false;
}

export class Menu {
  roles: string[];
  constructor(roles: string[]) {
    this.roles = roles;
  }
  static setApplicationMenu = () => {};
  static buildFromTemplate = (entries: { role?: string }[]) =>
    new Menu(entries.flatMap(({ role }) => role ?? []));
  popup() {
    menus.push(this.roles);
  }
}

export const ipcMain = {
  on: () => {},
  handle: (channel: string, handler: Handler) => handlers.set(channel, handler),
};
export const protocol = {
  registerSchemesAsPrivileged: () => {},
  handle: (scheme: string, handler: Handler) => handlers.set(scheme, handler),
};
export const dialog = {
  /** Shown to the test, which always presses the second button. */
  async showMessageBox(window: BrowserWindow, { message }: { message: string }) {
    if (!windows.includes(window)) throw new Error('This dialog could lie behind the window');
    console.log(JSON.stringify({ answer: message }));
    return { response: 1 };
  },
};
export const shell = { openExternal: async (url: string) => void opened.push(url) };
export const clipboard = {};
export const ClipboardItem = class {};
export const systemPreferences = {};
