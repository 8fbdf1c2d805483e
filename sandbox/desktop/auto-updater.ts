import { StrictEmitter } from './strict.ts';

/** Only has the event before an update is installed, because Electron has no updater on Linux. */
export const autoUpdater = new StrictEmitter(['before-quit-for-update']);
