import { messageOf } from '../../shared/failure.ts';
import { project } from './index.ts';

let syncing: Promise<boolean> | undefined;

/**
 * Checks whether another tab of the browser has changed the project, and loads the changes. Returns
 * whether there were any.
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

/** Checks whenever the tab comes to the front. The desktop application has only one window. */
export function followOtherTabs() {
  if (window.morlavex) return;
  const seen = new AbortController();
  const look = () => {
    if (document.visibilityState !== 'hidden') syncWithOtherTabs();
  };
  window.addEventListener('focus', look, { signal: seen.signal });
  document.addEventListener('visibilitychange', look, { signal: seen.signal });
  return () => seen.abort();
}
