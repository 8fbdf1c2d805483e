/*
 * Starts the desktop application and ties its parts together. The top level runs before Electron
 * is ready: it reads the settings, settles whether this instance may run, and registers what must
 * be known early. `start` then prepares the library, creates the backend and the message process,
 * opens the window and starts both processes behind it. The variables filled in by `start` have
 * harmless defaults, since quitting can happen before it has run. On quitting, the application
 * stays alive until both processes have been ended.
 */
import './installed-environment.ts';
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app, BrowserWindow, ipcMain, Menu, protocol } from 'electron';
import { keepSecretsOutOfLog } from '../server/utils/secret-free-log.ts';
import { messageOf } from '../shared/failure.ts';
import { channels, type PageEvents } from '../shared/page-bridge.ts';
import { createBackendProcess } from './backend-process.ts';
import { createClosing } from './closing.ts';
import { openInBrowser, registerDeepLinkScheme } from './deep-link-scheme.ts';
import { createDeepLinks } from './deep-links.ts';
import { endProcesses } from './end-processes.ts';
import { openFailureWindow } from './failure-window.ts';
import { applyGpuCompositorPolicy } from './gpu-policy.ts';
import { becomeOnlyInstance } from './instance-lock.ts';
import { followLaterLaunches } from './later-launches.ts';
import { initializeStoragePaths, requireLibrary } from './library-folder.ts';
import { registerAppProtocol } from './library-protocol.ts';
import {
  createMainWindow,
  sendMenuActionToFocusedWindow,
  setFocusedWindowContentSize,
} from './main-window.ts';
import { buildApplicationMenu } from './menu.ts';
import { createMessageProcess } from './message-process.ts';
import { showNotice } from './notices.ts';
import { createPageAddress } from './page-address.ts';
import { passOnRequests } from './page-requests.ts';
import { answerProxyQuestions } from './proxies.ts';
import { describeReplacedLibrary } from './replaced-library.ts';
import { createRunningOrders } from './running-orders.ts';
import { spawnBackend, spawnMessageProcess } from './server-commands.ts';
import { readShellSettings } from './settings.ts';
import { desktopServices } from './shell-services.ts';
import { traceStartup } from './startup-trace.ts';
import { createUpdateServices, startUpdateChecks } from './updates.ts';

// Stands before everything that could log, since the tokens are created further down.
keepSecretsOutOfLog();
traceStartup('main-imports-ready');

const settings = readShellSettings(app.isPackaged);
app.setName(settings.displayName);
applyGpuCompositorPolicy(app);
// By default the page loses WebGL after its second GPU crash, and the picture editor needs WebGL.
app.disableDomainBlockingFor3DAPIs();

const newToken = () => randomBytes(32).toString('hex');
/**
 * An outside backend already has its tokens, so they are taken over. Otherwise new ones are made
 * at each start, 32 random bytes written as 64 hex characters.
 */
const { capabilityToken, windowToken } = settings.outsideBackend ?? {
  capabilityToken: newToken(),
  windowToken: newToken(),
};

const applicationFolder = app.getAppPath();
const icon = join(applicationFolder, 'shell/assets', iconName(process.platform));
const page = createPageAddress(applicationFolder, settings.pageUrl);
/**
 * The windows are looked up at the time of each call, because none exists yet and the main window
 * may be opened again later.
 */
const deepLinks = createDeepLinks(settings.deepLinkScheme, () =>
  BrowserWindow.getAllWindows().map(({ webContents }) => webContents),
);
/**
 * Stays undefined until `start` has created the orders and requests it depends on, so its users
 * call it with `?.`.
 */
let closing: ReturnType<typeof createClosing> | undefined;
/** Ends the backend and the message process. Resolves once everything has been written. */
let stopProcesses: (() => Promise<unknown>) | undefined;
/**
 * Tells the message process that no canvas is open, so that it refuses the requests of outside
 * agents.
 */
let tellCanvasClosed = () => {};
/**
 * Replaced in `start` by the function that `followLaterLaunches` returns.
 */
let noteEnding = () => {};

// The page confirms here that it has taken an event. The pending link is forgotten after that and
// not on sending, so a page that was not listening yet can still receive it. Confirmations from
// other senders are ignored.
ipcMain.on(channels.taken, (event, name: keyof PageEvents) => {
  if (page.isSenderOf(event) && name === 'onBrowserAuthTokenEvent') deepLinks.forgetPending();
});

/**
 * After an update this can block for up to 20 seconds while the older version ends. A second
 * instance goes on through the rest of this module, but `start` is not scheduled for it, so it
 * creates no processes and quits without waiting.
 */
const isFirstInstance = !settings.isSingleInstance || becomeOnlyInstance();
if (!isFirstInstance) app.quit();

// Registered before "ready", since a link may be what starts the application.
app.on('open-url', (event, link) => {
  event.preventDefault();
  deepLinks.handleIncomingDeepLink(link);
});

// Electron accepts this before "ready" and not later, so it cannot move into `start` beside
// `registerAppProtocol`.
protocol.registerSchemesAsPrivileged([
  {
    scheme: 'app',
    privileges: {
      standard: true,
      secure: true,
      supportFetchAPI: true,
      stream: true,
      corsEnabled: true,
    },
  },
]);

if (isFirstInstance) app.whenReady().then(start);
// On macOS the application goes on without a window, and a click in the dock opens one through
// `followLaterLaunches`.
app.on('window-all-closed', () => {
  if (process.platform !== 'darwin') app.quit();
});
app.on('will-quit', (event) => {
  // Noted before the wait, so that a launch during it leads to a restart and not to a window whose
  // processes are ending.
  noteEnding();
  if (!stopProcesses) return;
  // Wait for the message process: it may still be writing the last changes of the canvas.
  event.preventDefault();
  // `finally` ends the application even if stopping fails. `app.exit` does not emit "will-quit"
  // again, so this handler does not run in a circle.
  stopProcesses().finally(() => app.exit());
});

function start() {
  traceStartup('app-ready');
  noteEnding = followLaterLaunches(openMainWindow, deepLinks.handleCommandLine);
  try {
    Menu.setApplicationMenu(
      buildApplicationMenu({
        platform: process.platform,
        applicationName: app.name,
        isDevelopmentRun: settings.isDevelopmentRun,
        resizeWindow: setFocusedWindowContentSize,
        sendToPage: sendMenuActionToFocusedWindow,
      }),
    );
    setImmediate(registerWithSystem);
    // On Windows and Linux a link that starts the application arrives as an argument, not through
    // "open-url".
    deepLinks.handleCommandLine(process.argv);

    const userDataFolder = app.getPath('userData');
    // Also sets `LIBRARY_DIR`, so it has to come before the processes are created.
    const { libraryDir, unusable } = initializeStoragePaths({
      isPackaged: app.isPackaged,
      userDataFolder,
      applicationFolder,
    });
    const place = { isPackaged: app.isPackaged, applicationFolder, userDataFolder, libraryDir };
    const backend = createBackendProcess({
      outsideAddress: settings.outsideBackend?.address,
      capabilityToken,
      onNotice: showNotice,
      // Called for each start of the backend, so a library that vanished in the meantime is
      // noticed at a restart too.
      spawnBackend() {
        requireLibrary(libraryDir);
        return answerProxyQuestions(spawnBackend({ ...place, capabilityToken, windowToken }));
      },
    });
    const messages = createMessageProcess({
      onNotice: showNotice,
      spawnMessageProcess: () => answerProxyQuestions(spawnMessageProcess(place)),
      services: {
        ...desktopServices,
        openOutside: ({ url }) => openInBrowser(settings.deepLinkScheme, url),
        // Asking for the address starts the backend if needed, so the message process can ask
        // before the background start below has reached it.
        backendAddress: async () => ({
          baseUrl: await backend.ensureBackendProcess(),
          windowToken,
        }),
        backendCapability: async () => ({ token: capabilityToken }),
        handOverCredentials: backend.handOverCredentials,
        clearCredentials: backend.clearCredentials,
        ...createUpdateServices((install) => closing?.confirmInstall(install)),
      },
    });
    tellCanvasClosed = messages.canvasClosed;
    const orders = createRunningOrders(messages.countUnrecoverable, backend.countUnrecoverable);
    // From here on quitting waits for the processes. Before this line there is nothing to end.
    stopProcesses = () => endProcesses(messages, backend);
    registerAppProtocol(protocol, {
      libraryDir,
      pageDir: join(applicationFolder, 'dist'),
      findPreview: messages.findPreview,
    });
    const requests = passOnRequests(page, messages, orders);
    // Must be set before `openMainWindow`, which would otherwise skip `watchWindow` for the first
    // window without an error.
    closing = createClosing({ page, orders, ...requests });
    openMainWindow();
    startUpdateChecks();
    const aboutLibrary = describeReplacedLibrary({ userDataFolder, libraryDir, unusable });
    if (aboutLibrary) showNotice(aboutLibrary);
    // Start these after the window, and one after the other: both at once delay the first canvas.
    setImmediate(async () => {
      // A failure here is shown and then counts as handled, so the backend is started all the
      // same. Its own failure is merely logged, because `ensureBackendProcess` is called again
      // when the address is needed.
      await messages.start().catch(showFailure);
      backend.ensureBackendProcess().catch((error) => {
        console.error('[Backend] background start failed:', messageOf(error));
      });
    });
  } catch (error) {
    showFailure(error);
  }
}

/** Shows the reason in a window of its own and closes the main window, which would not work. */
function showFailure(error: unknown) {
  console.error('[Startup]', error);
  // Collected before the failure window opens, or that window would be in the list and be
  // destroyed too. The others go once it has loaded, so there is always a window left and
  // "window-all-closed" does not quit the application.
  const useless = BrowserWindow.getAllWindows();
  const { webContents } = openFailureWindow(settings.displayName, icon, messageOf(error));
  webContents.once('did-finish-load', () => {
    for (const window of useless) window.destroy();
  });
}

function openMainWindow() {
  const window = createMainWindow({
    title: settings.displayName,
    icon,
    isTransparent: settings.isWindowTransparent,
    bridgeScript: join(applicationFolder, 'dist/preload.cjs'),
    page,
    pageSettings: settings.page,
    onFirstLoad: deepLinks.deliverPendingTo,
  });
  closing?.watchWindow(window);
  // The canvas can end by a crash, by a new document in the main frame or by closing the window.
  // The arrow functions read `tellCanvasClosed` when the event comes, so they use its current
  // value. Moves within the same document and in embedded frames leave the canvas open.
  window.webContents.on('render-process-gone', () => tellCanvasClosed());
  window.webContents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) tellCanvasClosed();
  });
  window.on('closed', () => tellCanvasClosed());
}

/** Sets the icon in the dock, and registers the application for links of our scheme. */
function registerWithSystem() {
  // `app.dock` exists on macOS alone, hence the `?.`.
  if (existsSync(icon)) app.dock?.setIcon(icon);
  registerDeepLinkScheme(settings.deepLinkScheme);
}

function iconName(platform: NodeJS.Platform) {
  if (platform === 'darwin') return 'icon-mac.png';
  return platform === 'win32' ? 'icon.ico' : 'icon.png';
}
