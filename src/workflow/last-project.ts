const NAME = 'morlavex.session.memory.v1';
const PROJECTS = 'lastWorkflowIdByAccount';

const answerOf = <Result>(request: IDBRequest<Result>) =>
  new Promise<Result>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

function openDatabase() {
  const opening = indexedDB.open(NAME);
  opening.onupgradeneeded = () => opening.result.createObjectStore(PROJECTS);
  return answerOf(opening);
}

let database: Promise<IDBDatabase> | undefined;

async function ask<Result>(request: (projects: IDBObjectStore) => IDBRequest<Result>) {
  try {
    database ??= openDatabase();
    // On the disk at once. What is in `localStorage` gets there up to a minute later.
    const change = (await database).transaction(PROJECTS, 'readwrite', { durability: 'strict' });
    return await answerOf(request(change.objectStore(PROJECTS)));
  } catch {
    // Without storage, the next start opens the newest project.
    return undefined;
  }
}

/** The project that each account had open last, which the next start opens again. */
export const lastProjects = {
  getLastWorkflowId: (accountId = ''): Promise<string | undefined> =>
    ask((projects) => projects.get(accountId)),
  setLastWorkflowId: (workflowId: string, accountId = '') =>
    ask((projects) => projects.put(workflowId, accountId)),
  clearLastWorkflowId: (accountId = '') => ask((projects) => projects.delete(accountId)),
};

const EMPTY_START = 'morlavex.start.empty';

/** Makes the next load of the window open an empty canvas. */
export const startEmptyOnce = () => sessionStorage.setItem(EMPTY_START, 'true');

export function takeEmptyStart() {
  const isWanted = globalThis.sessionStorage?.getItem(EMPTY_START) === 'true';
  if (isWanted) sessionStorage.removeItem(EMPTY_START);
  return isWanted;
}
