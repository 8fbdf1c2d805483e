import { create } from 'zustand';
import { callShell } from '../backend/shell.ts';
import { project } from './index.ts';

/** Time for the loading screen to be seen before the page goes. */
const SHOWN_FOR_MS = 180;

/** Why the window may be loaded anew, until the person has agreed. */
export type RestartReason = 'wanted' | 'newer-build' | 'downloaded-update';

export const useRestart = create<{ stage?: RestartReason | 'under-way'; version?: string }>(
  () => ({}),
);

export const offerRestart = (stage: RestartReason = 'wanted', version?: string) =>
  useRestart.setState({ stage, version });
export const putOffRestart = () => useRestart.setState({ stage: undefined });
export const cancelRestart = () => {
  if (useRestart.getState().stage === 'under-way') putOffRestart();
};

/** What is written is kept. */
export async function restart({ installDownloadedUpdate = false } = {}) {
  useRestart.setState({ stage: 'under-way' });
  // A browser drops what is on its way when the page goes.
  if (!window.morlavex) await project.bringToSafety();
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
