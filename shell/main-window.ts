/*
 * Creates the main window, loads the page into it and offers the actions that the menu performs on
 * a window. Creation attaches the listeners before loading begins, so that an early failure or
 * message is not missed. After that the page is kept on its own addresses, its troubles are
 * written to the log, and its text gets a context menu. The menu actions look up the window when
 * they are called and do nothing if there is none.
 */
import { BrowserWindow, Menu, type WebContents } from 'electron';
import { messageOf } from '../shared/failure.ts';
import type { MenuAction, PageSettings } from '../shared/page-bridge.ts';
import { findWindow } from './find-window.ts';
import { textMenuTemplate } from './menu.ts';
import { openOutside } from './open-outside.ts';
import type { PageAddress } from './page-address.ts';
import { pushToPage } from './page-events.ts';
import { pageSettingsToArgument } from './page-settings-argument.ts';
import { reloadAfterCrash } from './reload-after-crash.ts';
import { isStartupTraced, traceStartup } from './startup-trace.ts';

/**
 * Printed by the script injected into the page and recognised in `logTroubles`, which is how the
 * page reports to the startup trace without using the bridge.
 */
const CANVAS_VISIBLE = '[Morlavex startup canvas visible]';

interface MainWindowOptions {
  title: string;
  icon: string;
  isTransparent: boolean;
  bridgeScript: string;
  page: PageAddress;
  pageSettings: PageSettings;
  onFirstLoad(page: WebContents): void;
}

export function createMainWindow(options: MainWindowOptions) {
  traceStartup('create-window');
  const window = new BrowserWindow({
    width: 1440,
    height: 900,
    minWidth: 1100,
    minHeight: 700,
    title: options.title,
    icon: options.icon,
    ...(process.platform === 'darwin' && {
      titleBarStyle: 'hidden',
      trafficLightPosition: { x: 16, y: 16 },
    }),
    ...(process.platform === 'win32' && { autoHideMenuBar: true }),
    ...(options.isTransparent
      ? { transparent: true, backgroundColor: '#00000000' }
      : { backgroundColor: '#050505' }),
    webPreferences: {
      preload: options.bridgeScript,
      additionalArguments: [pageSettingsToArgument(options.pageSettings)],
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
    },
  });
  traceStartup('window-created');

  const page = window.webContents;
  // The script is injected when startup is traced, and its failure is ignored because nothing but
  // the trace depends on it.
  page.once('dom-ready', () => {
    traceStartup('dom-ready');
    if (isStartupTraced()) page.executeJavaScript(watchForCanvas).catch(() => {});
  });
  window.once('ready-to-show', () => traceStartup('ready-to-show'));
  if (process.platform === 'win32') window.setMenuBarVisibility(false);

  keepOnOwnPage(page, options.page);
  logTroubles(page);
  reloadAfterCrash(window);
  page.on('context-menu', (_event, text) => {
    const template = textMenuTemplate(text, {
      correct: (word) => page.replaceMisspelling(word),
      learn: (word) => page.session.addWordToSpellCheckerDictionary(word),
    });
    // Without this check, a click on a spot with nothing to offer would open an empty menu.
    if (template.length > 0) Menu.buildFromTemplate(template).popup({ window });
  });
  // Registered with `once`, so a later reload of the page does not call it again.
  page.once('did-finish-load', () => options.onFirstLoad(page));
  window.loadURL(options.page.url).catch((error) => {
    console.error('[Window] the page could not be loaded:', messageOf(error));
  });
  return window;
}

/**
 * Opens foreign pages in the system browser: in this window they could use the bridge to the shell.
 */
function keepOnOwnPage(page: WebContents, own: PageAddress) {
  const openElsewhere = (url: string) =>
    openOutside(url).catch((error) => console.warn('[Window] address refused:', messageOf(error)));

  page.on('will-navigate', (event) => {
    if (own.isOwn(event.url)) return;
    event.preventDefault();
    openElsewhere(event.url);
  });
  // No second window is ever opened from the page: even an address of our own is handed on and
  // then denied here.
  page.setWindowOpenHandler(({ url }) => {
    openElsewhere(url);
    return { action: 'deny' };
  });
}

function logTroubles(page: WebContents) {
  page.on('render-process-gone', (_event, { reason, exitCode }) => {
    console.error(`[Window] the page's process is gone: ${reason} (exit code ${exitCode})`);
  });
  page.on('preload-error', (_event, path, error) => {
    console.error('[Window] the bridge script failed:', path, error.message, error.stack);
  });
  page.on('console-message', ({ level, message, lineNumber, sourceId }) => {
    // Comes before the check of the level, since the marker is printed with `console.info` and
    // would otherwise be dropped.
    if (message === CANVAS_VISIBLE) traceStartup('canvas-visible');
    else if (level === 'warning' || level === 'error') {
      console.error('[Renderer Console]', level, message, `${sourceId}:${lineNumber}`);
    }
  });
}

/**
 * The braces keep `report` and `observer` out of the page's global names. It looks once at first,
 * because the button may already be there, and then watches both new elements and changed labels.
 * The observer ends with the first sighting, so the marker is printed once for each injection.
 */
const watchForCanvas = `{
  const report = () => {
    if (!document.querySelector('[aria-label="Add node"]')) return false;
    console.info(${JSON.stringify(CANVAS_VISIBLE)});
    return true;
  };
  if (!report()) {
    const observer = new MutationObserver(() => report() && observer.disconnect());
    observer.observe(document, { subtree: true, childList: true, attributeFilter: ['aria-label'] });
  }
}`;

export function sendMenuActionToFocusedWindow(action: MenuAction) {
  const window = findWindow();
  if (window) pushToPage(window.webContents, 'onMenuAction', { action });
}

/**
 * The size is that of the page without frame and title bar. The listener is attached before full
 * screen is left, so the event cannot slip by on a platform that leaves it at once.
 */
export function setFocusedWindowContentSize(width: number, height: number) {
  const window = findWindow();
  if (!window) return;
  if (!window.isFullScreen()) return resize(window, width, height);
  // On macOS leaving full screen takes a while, and a size set before that is lost.
  window.once('leave-full-screen', () => resize(window, width, height));
  window.setFullScreen(false);
}

/**
 * A maximized window is restored first, so that the new size applies to a normal window. Centering
 * follows the sizing because the position depends on the final size.
 */
function resize(window: BrowserWindow, width: number, height: number) {
  if (window.isMaximized()) window.unmaximize();
  window.setContentSize(width, height);
  window.center();
  window.focus();
}
