import { messageOf } from '../../shared/failure.ts';
import { canvas } from '../document/store.ts';
import { project } from './index.ts';

let syncing: Promise<boolean> | undefined;

/**
 * Checks whether another tab of the browser or another application has changed the project, and loads
 * the changes. Returns whether there were any.
 */
export function syncWithOtherTabs() {
  syncing ??= project
    .loadNewerVersion()
    .catch((error) => {
      console.warn('The project could not be compared with its file:', messageOf(error));
      return false;
    })
    .finally(() => {
      syncing = undefined;
    });
  return syncing;
}

/** The running check, for actions that need the latest version of the project. */
export const currentSync = () => syncing;

/**
 * Checks whenever the window or tab comes to the front, and when another tab has saved the project. The
 * desktop application does so too, because a browser can have the same project open.
 */
export function followOtherTabs() {
  const seen = new AbortController();
  const { signal } = seen;
  const look = () => {
    if (document.visibilityState !== 'hidden') syncWithOtherTabs();
  };
  window.addEventListener('focus', look, { signal });
  document.addEventListener('visibilitychange', look, { signal });
  const saves = new BroadcastChannel('morlavex.saved');
  // With unsaved changes, the person could be asked which version to keep, and that while typing.
  const onSave = async ({ data }: MessageEvent) => {
    // A running check may have read the project before this save.
    await syncing;
    const { workflowId } = canvas.getState();
    if (data === workflowId && !canvas.hasUnsavedChanges()) look();
  };
  saves.addEventListener('message', onSave, { signal });
  const unsubscribe = project.store.subscribe(({ lastSavedAt }, before) => {
    const isSaved = lastSavedAt !== undefined && lastSavedAt !== before.lastSavedAt;
    if (isSaved) saves.postMessage(canvas.getState().workflowId);
  });
  return () => {
    seen.abort();
    unsubscribe();
    saves.close();
  };
}
