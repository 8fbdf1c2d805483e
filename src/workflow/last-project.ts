const KEY = 'morlavex.session.memory.v1';

interface SessionMemory {
  lastWorkflowId: string | null;
  lastWorkflowIdByAccount: Record<string, string>;
}

/**
 * Each tab of a browser remembers its own project and opens it again when it is loaded again. A new tab
 * opens the project that was open last in any of them.
 */
const OF_TAB = 'sessionStorage';
const OF_ALL = 'localStorage';
type Place = typeof OF_TAB | typeof OF_ALL;

function read(place: Place): SessionMemory {
  try {
    const stored = JSON.parse(globalThis[place].getItem(KEY) ?? '{}');
    return {
      lastWorkflowId: typeof stored.lastWorkflowId === 'string' ? stored.lastWorkflowId : null,
      lastWorkflowIdByAccount: { ...stored.lastWorkflowIdByAccount },
    };
  } catch {
    return { lastWorkflowId: null, lastWorkflowIdByAccount: {} };
  }
}

function change(edit: (memory: SessionMemory) => void) {
  for (const place of [OF_TAB, OF_ALL] as const) {
    const memory = read(place);
    edit(memory);
    try {
      globalThis[place].setItem(KEY, JSON.stringify(memory));
    } catch {
      // Without storage, the next start opens the newest project.
    }
  }
}

function find(place: Place, accountId: string | undefined) {
  const { lastWorkflowId, lastWorkflowIdByAccount } = read(place);
  return accountId ? (lastWorkflowIdByAccount[accountId] ?? null) : lastWorkflowId;
}

/** The project that the account had open last, which the next start opens again. */
export const getLastWorkflowId = (accountId?: string) =>
  find(OF_TAB, accountId) ?? find(OF_ALL, accountId);

/** Whether the account left a project. Not after deleting it, although other tabs still remember it then. */
export const hasLeftProject = (accountId: string) => find(OF_ALL, accountId) !== null;

export const setLastWorkflowId = (workflowId: string, accountId?: string) =>
  change((memory) => {
    if (accountId) memory.lastWorkflowIdByAccount[accountId] = workflowId;
    else memory.lastWorkflowId = workflowId;
  });

export const clearLastWorkflowId = (accountId?: string) =>
  change((memory) => {
    if (accountId) delete memory.lastWorkflowIdByAccount[accountId];
    else memory.lastWorkflowId = null;
  });

const EMPTY_START = 'morlavex.start.empty';

/** Makes the next load of the window open an empty canvas. */
export const startEmptyOnce = () => sessionStorage.setItem(EMPTY_START, 'true');

export function takeEmptyStart() {
  const isWanted = globalThis.sessionStorage?.getItem(EMPTY_START) === 'true';
  if (isWanted) sessionStorage.removeItem(EMPTY_START);
  return isWanted;
}
