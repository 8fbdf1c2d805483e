import { messageOf } from '../../shared/failure.ts';
import { project } from './index.ts';

let looking: Promise<boolean> | undefined;

/**
 * Looks whether another tab of the browser has changed the project. Answers true when it has, and the
 * canvas now shows that.
 */
export function lookForNewer() {
  looking ??= project
    .lookForNewer()
    .catch((error) => {
      console.warn('The project could not be compared with its file:', messageOf(error));
      return false;
    })
    .finally(() => {
      looking = undefined;
    });
  return looking;
}

/** The look that is under way, for whatever must not be done on an older version. */
export const currentLook = () => looking;

/** Looks each time the tab comes to the front. The desktop application has only one window. */
export function followOtherTabs() {
  if (window.morlavex) return;
  const seen = new AbortController();
  const look = () => {
    if (document.visibilityState !== 'hidden') lookForNewer();
  };
  window.addEventListener('focus', look, { signal: seen.signal });
  document.addEventListener('visibilitychange', look, { signal: seen.signal });
  return () => seen.abort();
}
