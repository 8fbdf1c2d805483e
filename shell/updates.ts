/*
 * One update manager, made as the module loads, serves both the windows and the services built
 * here. Its state is pushed to the windows that are open at the time, and `updateState` answers it
 * on request. Checks come from the timer or from a call of `checkForUpdates`.
 */
import { app, BrowserWindow, systemPreferences } from 'electron';
import type { ShellServices } from '../server/ipc/process-services.ts';
import { messageOf } from '../shared/failure.ts';
import { pushToPage } from './page-events.ts';
import { createUpdateManager } from './update-manager.ts';

const CHECK_EVERY_MS = 6 * 60 * 60_000;

/**
 * The macOS setting that lets Electron's updater write the new version into the installed
 * application.
 */
const WRITES_DIRECTLY = 'SquirrelMacEnableDirectContentsWrite';

const updates = createUpdateManager({
  currentVersion: app.isPackaged ? app.getVersion() : 'development',
  isPackaged: app.isPackaged,
  resourcesPath: process.resourcesPath,
  websiteUrl: process.env.APP_WEBSITE_BASE_URL || undefined,
  allowDirectWrites: () => systemPreferences.setUserDefault(WRITES_DIRECTLY, 'boolean', true),
});

/** Sends the update state to every window, and checks for an update now and every six hours. */
export function startUpdateChecks() {
  updates.subscribe((state) => {
    for (const { webContents } of BrowserWindow.getAllWindows()) {
      pushToPage(webContents, 'onUpdaterState', state);
    }
  });
  // An unpackaged run still passes its state to the windows, but starts no check by itself.
  if (!app.isPackaged) return;
  // The catch belongs to each check: without it a failure in the timer's callback would be an
  // unhandled rejection, and the next check comes anyway.
  const check = (occasion: string) =>
    updates
      .checkForUpdates()
      .catch((error) => console.error(`[Updater] ${occasion} check failed:`, messageOf(error)));
  check('initial');
  const timer = setInterval(() => check('scheduled'), CHECK_EVERY_MS);
  app.on('will-quit', () => clearInterval(timer));
}

export const createUpdateServices = (confirmInstall: (install: () => boolean) => void) =>
  ({
    updateState: async () => updates.getState(),
    checkForUpdates: updates.checkForUpdates,
    installUpdate: async () => ({ isStarted: await updates.installUpdate(confirmInstall) }),
  }) satisfies Partial<ShellServices>;
