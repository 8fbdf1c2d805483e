import { StrictEmitter } from './strict.ts';

/** Only tells that an update is about to be installed: on Linux Electron has no updater. */
export const autoUpdater = new StrictEmitter(['before-quit-for-update']);
