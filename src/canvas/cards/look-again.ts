import { pause } from '../../../shared/pause.ts';

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 60_000;

/** Looks until something is found, at first each second and in the end each minute. */
export async function lookAgain(look: () => Promise<boolean>, signal: AbortSignal) {
  let wait = FIRST_PAUSE_MS;
  while (!signal.aborted && !(await look())) {
    await pause(wait, signal);
    wait = Math.min(2 * wait, LONGEST_PAUSE_MS);
  }
}
