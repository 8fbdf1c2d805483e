import { app } from 'electron';

const LOOK_AGAIN_MS = 200;
const UPDATE_PATIENCE_MS = 20_000;
/** Set by the updater on Linux, which starts the newer version before the older one has ended. */
const { APPIMAGE_SILENT_INSTALL: isUpdated } = process.env;
delete process.env.APPIMAGE_SILENT_INSTALL;

/**
 * Whether this is the only running instance. Right after an update it waits until the older version
 * has written its last changes.
 */
export function becomeOnlyInstance() {
  const patience = Date.now() + (isUpdated ? UPDATE_PATIENCE_MS : 0);
  while (!app.requestSingleInstanceLock({ isWaiting: Boolean(isUpdated) })) {
    if (Date.now() >= patience) return false;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LOOK_AGAIN_MS);
  }
  return true;
}
