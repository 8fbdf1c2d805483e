const KEY = 'morlavex.tab';
const lockOf = (id: string) => `morlavex.tab:${id}`;
/** A reloaded page waits this long for the lock of the page before it. */
const RELEASED_WITHIN_MS = 1000;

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
const hold = (id: string) =>
  new Promise<boolean>((answer) => {
    navigator.locks
      .request(lockOf(id), { signal: AbortSignal.timeout(RELEASED_WITHIN_MS) }, () => {
        answer(true);
        return new Promise(() => {});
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
