import { pause } from '../../shared/pause.ts';
import { createWindowStore } from '../backend/kept-for-account.ts';
import { callShell } from '../backend/shell.ts';
import { project } from './index.ts';

/** How long the loading screen is visible before the page is reloaded. */
const SHOWN_FOR_MS = 180;
/** How long to wait for a server that doesn't answer. The latest changes are in the draft. */
const SAVED_WITHIN_MS = 10_000;
/** The pause after the browser's own question, in which a page that is left has gone. */
const GONE_WITHIN_MS = 500;

/** Why a restart is offered. */
export type RestartReason = 'wanted' | 'newer-build' | 'downloaded-update';

export const useRestart = createWindowStore<{
  stage?: RestartReason | 'under-way';
  version?: string;
}>(() => ({}));

export const offerRestart = (stage: RestartReason = 'wanted', version?: string) =>
  useRestart.setState({ stage, version });
export const putOffRestart = () => useRestart.setState({ stage: undefined });
/** Removes the loading screen, because nothing restarts. Answers whether there was one. */
export function cancelRestart() {
  const isUnderWay = useRestart.getState().stage === 'under-way';
  if (isUnderWay) putOffRestart();
  return isUnderWay;
}

/** Restarts the window. Unsaved changes are stored first. */
export async function restart({ installDownloadedUpdate = false } = {}) {
  useRestart.setState({ stage: 'under-way' });
  // A browser cancels running requests when the page is reloaded, so they have to finish first.
  if (!window.morlavex) {
    await Promise.race([project.storeAllChanges(), pause(SAVED_WITHIN_MS)]);
    window.addEventListener('beforeunload', noticeStaying, { once: true });
  }
  setTimeout(async () => {
    const isLeaving =
      installDownloadedUpdate &&
      (await callShell('install-update').then(
        ({ success }) => success,
        () => false,
      ));
    if (!isLeaving) location.reload();
  }, SHOWN_FOR_MS);
}

/** Whoever is asked by the browser may decide to stay, and goes on working. */
const noticeStaying = (event: Event) =>
  void setTimeout(() => event.defaultPrevented && cancelRestart(), GONE_WITHIN_MS);
