import { pause } from '../../../shared/pause.ts';

const KEY = 'morlavex.tab';
const lockOf = (id: string) => `morlavex.tab:${id}`;
/** A reloaded page waits this long for the lock of the page before it. */
const RELEASED_WITHIN_MS = 1000;
const RETRY_MS = 50;

/**
 * The id of this tab, which stays the same when the tab is loaded again. A duplicated tab starts with a
 * copy of the other one's id and gets its own. Empty until `tabIsKnown`.
 */
export const tab = { id: '', isNew: false };

async function claimId() {
  const known = sessionStorage.getItem(KEY);
  if (known && (await hold(known))) return void Object.assign(tab, { id: known });
  const id = crypto.randomUUID();
  sessionStorage.setItem(KEY, id);
  await hold(id);
  Object.assign(tab, { id, isNew: !known });
}

/** Locks the id until this page goes. Answers false when another tab has it. */
async function hold(id: string) {
  const start = performance.now();
  while (!(await lockNow(id))) {
    if (performance.now() - start > RELEASED_WITHIN_MS) return false;
    await pause(RETRY_MS);
  }
  return true;
}

/**
 * Locks the id if it is free. The browser refuses a request that it answers while the page is paused, for
 * example while the page opens another tab. Without its lock, two tabs would get the same id.
 */
const lockNow = (id: string) =>
  new Promise<boolean>((answer) => {
    navigator.locks
      .request(lockOf(id), { ifAvailable: true }, (lock) => {
        answer(lock !== null);
        return lock && new Promise(() => {});
      })
      .catch(() => answer(false));
  });

/** The ids of the other tabs that are open. */
export async function findOtherTabs() {
  const { held = [] } = await navigator.locks.query();
  const names = new Set(held.map(({ name }) => name));
  names.delete(lockOf(tab.id));
  return { has: (id: string) => names.has(lockOf(id)) };
}

export const tabIsKnown = claimId();
