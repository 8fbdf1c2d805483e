import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app, BrowserWindow, type Event, ipcMain, Menu, protocol } from 'electron';
import { keepSecretsOutOfLog } from '../server/utils/secret-free-log.ts';
import { messageOf } from '../shared/failure.ts';
import { type ClosingEvent, channels, type PageEvents } from '../shared/page-bridge.ts';
import { createBackendProcess } from './backend-process.ts';
import { createClosingQuestion } from './closing-question.ts';
import { createDeepLinks } from './deep-links.ts';
import { openFailureWindow } from './failure-window.ts';
import { applyGpuCompositorPolicy } from './gpu-policy.ts';
import { initializeStoragePaths } from './library-folder.ts';
import { registerAppProtocol } from './library-protocol.ts';
import {
  createMainWindow,
  sendMenuActionToFocusedWindow,
  setFocusedWindowContentSize,
} from './main-window.ts';
import { buildApplicationMenu } from './menu.ts';
import { createMessageProcess } from './message-process.ts';
import { tellUser } from './notices.ts';
import { createPageAddress } from './page-address.ts';
import { pushToPage } from './page-events.ts';
import { passOnRequests } from './page-requests.ts';
import { createRunningOrders } from './running-orders.ts';
import { spawnBackend, spawnMessageProcess } from './server-commands.ts';
import { readShellSettings } from './settings.ts';
import { desktopServices } from './shell-services.ts';
import { traceStartup } from './startup-trace.ts';
import { createUpdateServices, keepUpToDate } from './updates.ts';
import { openWithWayBack, registerScheme } from './way-back.ts';

keepSecretsOutOfLog();
traceStartup('main-imports-ready');

const settings = readShellSettings(app.isPackaged);
app.setName(settings.displayName);
applyGpuCompositorPolicy(app);
// After its second crash the page could adjust no picture any more, nor save one that it has adjusted.
app.disableDomainBlockingFor3DAPIs();

const newToken = () => randomBytes(32).toString('hex');
const { capabilityToken, windowToken } = settings.outsideBackend ?? {
  capabilityToken: newToken(),
  windowToken: newToken(),
};

const applicationFolder = app.getAppPath();
const icon = join(applicationFolder, 'shell/assets', iconName(process.platform));
const page = createPageAddress(applicationFolder, settings.pageUrl);
const deepLinks = createDeepLinks(settings.deepLinkScheme, () =>
  BrowserWindow.getAllWindows().map(({ webContents }) => webContents),
);
let closing: ReturnType<typeof createClosingQuestion> | undefined;
/** On macOS the application goes on without its window, and so does what it generates. */
let closingWindow = closing;
let isCanvasKept = true;
const hasUnkeptChanges = () => !isCanvasKept;
/** Whether something is being written, or done in another way, for the page. */
let isAtWork = () => false;
/** Ends the processes that were started here, and resolves when nothing is left to write. */
let endProcesses: (() => Promise<unknown>) | undefined;
/** Outside agents can't work on a canvas that its window no longer shows. */
let tellCanvasClosed = () => {};

ipcMain.on(channels.taken, (event, name: keyof PageEvents) => {
  if (page.isSenderOf(event) && name === 'onBrowserAuthTokenEvent') deepLinks.forgetPending();
});

ipcMain.on(channels.kept, (event, isKept: boolean) => {
  if (page.isSenderOf(event)) isCanvasKept = isKept;
});

ipcMain.on(channels.keepOpen, (event) => {
  if (!page.isSenderOf(event)) return;
  closing?.keepOpen();
  closingWindow?.keepOpen();
});

const isFirstInstance = !settings.isSingleInstance || app.requestSingleInstanceLock();
if (!isFirstInstance) app.quit();

// A link may be what starts the application, so this cannot wait for the platform.
app.on('open-url', (event, link) => {
  event.preventDefault();
  deepLinks.handleIncomingDeepLink(link);
});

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
app.on('window-all-closed', () => {
  if (process.platform !== 'darwin') app.quit();
});
app.on('before-quit', (event) => confirmQuitting(event));
app.on('will-quit', (event) => {
  if (!endProcesses) return;
  // The last changes of the canvas may still be on their way to the disk.
  event.preventDefault();
  endProcesses().finally(() => app.exit());
});

function tellWaiting(waitsFor: ClosingEvent['waitsFor']) {
  for (const { webContents } of BrowserWindow.getAllWindows()) {
    pushToPage(webContents, 'onClosing', { waitsFor });
  }
}

function confirmQuitting(event: Pick<Event, 'preventDefault'>, quit = () => app.quit()) {
  closing?.confirm(event, () => {
    // Or its window would ask once more.
    isCanvasKept = true;
    quit();
  });
}

/** An installer that has begun ends the application, whatever is answered to a question after that. */
function whenItMayEnd(install: () => void) {
  let isAsked = false;
  const preventDefault = () => {
    isAsked = true;
  };
  confirmQuitting({ preventDefault }, install);
  if (!isAsked) install();
}

function start() {
  traceStartup('app-ready');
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
    setImmediate(introduceToSystem);
    deepLinks.handleCommandLine(process.argv);
    app.on('second-instance', (_event, commandLine) => {
      deepLinks.handleCommandLine(commandLine);
      showFirstWindow();
    });

    const userDataFolder = app.getPath('userData');
    const { libraryDir, unusable } = initializeStoragePaths({
      isPackaged: app.isPackaged,
      userDataFolder,
      applicationFolder,
    });
    const place = { isPackaged: app.isPackaged, applicationFolder, userDataFolder, libraryDir };
    const backend = createBackendProcess({
      outsideAddress: settings.outsideBackend?.address,
      capabilityToken,
      onNotice: tellUser,
      spawnBackend: () => spawnBackend({ ...place, capabilityToken, windowToken }),
    });
    const messages = createMessageProcess({
      onNotice: tellUser,
      spawnMessageProcess: () => spawnMessageProcess(place),
      services: {
        ...desktopServices,
        openOutside: ({ url }) => openWithWayBack(settings.deepLinkScheme, url),
        backendAddress: async () => ({
          baseUrl: await backend.ensureBackendProcess(),
          windowToken,
        }),
        backendCapability: async () => ({ token: capabilityToken }),
        handOverCredentials: backend.handOverCredentials,
        clearCredentials: backend.clearCredentials,
        ...createUpdateServices(whenItMayEnd),
      },
    });
    tellCanvasClosed = messages.canvasClosed;
    const orders = createRunningOrders(messages.countWithoutTask, backend.countWithoutTask);
    closing = createClosingQuestion({ orders, hasUnkeptChanges, tellWaiting });
    endProcesses = () => {
      backend.stop();
      return messages.stop();
    };
    registerAppProtocol(protocol, {
      libraryDir,
      pageDir: join(applicationFolder, 'dist'),
      findPreview: messages.findPreview,
    });
    isAtWork = passOnRequests(page, messages, orders);
    openMainWindow();
    keepUpToDate();
    if (unusable) {
      tellUser(
        `The library folder ${unusable} can't be written, so Morlavex works in ${libraryDir} for now. Your projects are still where they were: make the folder writable and start again.`,
      );
    }
    // Not before the window is on its way, and one after the other: both at once delay the canvas.
    setImmediate(async () => {
      await messages.start().catch(showFailure);
      backend.ensureBackendProcess().catch((error) => {
        console.error('[Backend] background start failed:', messageOf(error));
      });
    });
  } catch (error) {
    showFailure(error);
  }
  app.on('activate', () => {
    if (BrowserWindow.getAllWindows().length === 0) openMainWindow();
  });
}

/** In place of the main window, which could do nothing. */
function showFailure(error: unknown) {
  console.error('[Startup]', error);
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
  const forgetCanvas = () => {
    isCanvasKept = true;
  };
  window.webContents.on('dom-ready', forgetCanvas);
  window.on('closed', forgetCanvas);
  window.webContents.on('render-process-gone', () => tellCanvasClosed());
  window.webContents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) tellCanvasClosed();
  });
  window.on('closed', () => tellCanvasClosed());
  closingWindow =
    process.platform === 'darwin'
      ? createClosingQuestion({ hasUnkeptChanges, tellWaiting })
      : closing;
  window.on('close', (event) => closingWindow?.confirm(event, () => window.close()));
  // Windows tells nobody to quit when it shuts down. It waits for those who ask for it here.
  window.on('query-session-end', (event) => {
    confirmQuitting(event);
    if (event.defaultPrevented || !isAtWork()) return;
    event.preventDefault();
    app.quit();
  });
}

function showFirstWindow() {
  const [window] = BrowserWindow.getAllWindows();
  if (window?.isMinimized()) window.restore();
  window?.focus();
}

/** Makes the system show our icon and bring us the links of our scheme. */
function introduceToSystem() {
  if (existsSync(icon)) app.dock?.setIcon(icon);
  registerScheme(settings.deepLinkScheme);
}

function iconName(platform: NodeJS.Platform) {
  if (platform === 'darwin') return 'icon-mac.png';
  return platform === 'win32' ? 'icon.ico' : 'icon.png';
}
