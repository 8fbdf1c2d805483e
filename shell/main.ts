import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { app, BrowserWindow, ipcMain, Menu, protocol } from 'electron';
import { messageOf } from '../shared/failure.ts';
import { channels } from '../shared/page-bridge.ts';
import { spawnBackend } from './backend-command.ts';
import { type BackendProcess, createBackendProcess } from './backend-process.ts';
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
import { tellUser } from './notices.ts';
import { createPageAddress } from './page-address.ts';
import { answerPage } from './page-requests.ts';
import { readShellSettings } from './settings.ts';
import { traceStartup } from './startup-trace.ts';

traceStartup('main-imports-ready');

const settings = readShellSettings(app.isPackaged);
app.setName(settings.displayName);
applyGpuCompositorPolicy(app);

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
let backend: BackendProcess | undefined;

ipcMain.on(channels.browserAuthConsumed, (event) => {
  if (page.isSenderOf(event)) deepLinks.forgetPending();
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
app.on('will-quit', () => backend?.stop());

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
    const runningBackend = createBackendProcess({
      outsideAddress: settings.outsideBackend?.address,
      capabilityToken,
      onNotice: tellUser,
      spawnBackend: () =>
        spawnBackend({
          isPackaged: app.isPackaged,
          applicationFolder,
          resourcesFolder: process.resourcesPath,
          userDataFolder,
          libraryDir,
          capabilityToken,
          windowToken,
        }),
    });
    backend = runningBackend;
    registerAppProtocol(protocol, libraryDir);
    const { loadHandlers } = answerPage(page, async () => {
      const { registerIpcHandlers } = await import('./register-ipc-handlers.ts');
      return registerIpcHandlers({
        backend: runningBackend,
        windowToken,
        libraryDir,
        userDataFolder,
      });
    });
    openMainWindow();
    if (unusable) {
      tellUser(
        `The library folder ${unusable} can't be written, so Morlavex works in ${libraryDir} for now. Your projects are still where they were: make the folder writable and start again.`,
      );
    }
    // Not before the window is on its way.
    setImmediate(() => {
      runningBackend.ensureBackendProcess().catch((error) => {
        console.error('[Backend] background start failed:', messageOf(error));
      });
      loadHandlers().catch(showFailure);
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
  openFailureWindow(settings.displayName, icon, messageOf(error)).once('ready-to-show', () => {
    for (const window of useless) window.destroy();
  });
}

const openMainWindow = () =>
  createMainWindow({
    title: settings.displayName,
    icon,
    isTransparent: settings.isWindowTransparent,
    bridgeScript: join(applicationFolder, 'dist/preload.cjs'),
    page,
    pageSettings: settings.page,
    onFirstLoad: deepLinks.deliverPendingTo,
  });

function showFirstWindow() {
  const [window] = BrowserWindow.getAllWindows();
  if (window?.isMinimized()) window.restore();
  window?.focus();
}

/** Makes the system show our icon and bring us the links of our scheme. */
function introduceToSystem() {
  if (existsSync(icon)) app.dock?.setIcon(icon);
  const [, script] = process.argv;
  if (process.defaultApp && script) {
    app.setAsDefaultProtocolClient(settings.deepLinkScheme, process.execPath, [resolve(script)]);
  } else {
    app.setAsDefaultProtocolClient(settings.deepLinkScheme);
  }
}

function iconName(platform: NodeJS.Platform) {
  if (platform === 'darwin') return 'icon-mac.png';
  return platform === 'win32' ? 'icon.ico' : 'icon.png';
}
