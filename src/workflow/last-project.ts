import { readStored } from '../backend/read-stored.ts';

const KEY = 'morlavex.session.memory.v1';

interface SessionMemory {
  lastWorkflowId: string | null;
  lastWorkflowIdByAccount: Record<string, string>;
}

function read(): SessionMemory {
  const { lastWorkflowId, lastWorkflowIdByAccount } = {
    ...readStored<Partial<SessionMemory>>(KEY),
  };
  return {
    lastWorkflowId: typeof lastWorkflowId === 'string' ? lastWorkflowId : null,
    lastWorkflowIdByAccount: { ...lastWorkflowIdByAccount },
  };
}

function change(edit: (memory: SessionMemory) => void) {
  const memory = read();
  edit(memory);
  try {
    localStorage.setItem(KEY, JSON.stringify(memory));
  } catch {
    // Without storage, the next start opens the newest project.
  }
}

/** The project that the account had open last, which the next start opens again. */
export function getLastWorkflowId(accountId?: string) {
  const { lastWorkflowId, lastWorkflowIdByAccount } = read();
  return accountId ? (lastWorkflowIdByAccount[accountId] ?? null) : lastWorkflowId;
}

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
