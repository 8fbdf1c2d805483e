import type { ManagedGeneration, NewGeneration } from '../../../shared/managed-generations.ts';
import { readStored } from '../read-stored.ts';
import { browserAccount } from './account.ts';
import { storeInBrowser } from './page-storage.ts';

const KEPT_MS = 7 * 24 * 60 * 60_000;

const PREFIX = 'morlavex.generation:';
const prefix = () => `${PREFIX}${encodeURIComponent(browserAccount().current()?.id ?? '')}:`;

/**
 * The key of an order, whoever has sent it. A result can arrive after that person has signed out, and has
 * to be found when they come back.
 */
const findKey = (jobId: string) =>
  Object.keys(localStorage).find((key) => key.startsWith(PREFIX) && key.endsWith(`:${jobId}`));

const read = (key: string) => readStored<ManagedGeneration>(key);

/**
 * The orders for managed models that the account has sent from this browser. Each is recorded before it
 * is sent, so that a reloaded page doesn't send and pay for it again.
 */
export const generationRecords = {
  find: (jobId: string) => read(prefix() + jobId),

  /** Finds an order that this page is working on, also when somebody else has signed in since. */
  findAnybodys: (jobId: string) => read(findKey(jobId) ?? ''),

  /** Newest first. */
  ofNode: (nodeId: string) =>
    Object.keys(localStorage)
      .filter((key) => key.startsWith(prefix()))
      .flatMap((key) => read(key) ?? [])
      .filter((one) => one.nodeId === nodeId)
      .sort((a, b) => b.startedAt.localeCompare(a.startedAt)),

  begin(job: NewGeneration) {
    forgetOld();
    const startedAt = new Date().toISOString();
    const nothingYet = {
      providerTaskId: null,
      providerTaskKind: null,
      result: null,
      failure: null,
    };
    write(prefix() + job.jobId, {
      ...job,
      startedAt,
      updatedAt: startedAt,
      status: 'running',
      userId: null,
      ...nothingYet,
    });
  },

  change(jobId: string, change: Partial<ManagedGeneration>) {
    const key = findKey(jobId) ?? '';
    const known = read(key);
    if (known) write(key, { ...known, ...change, updatedAt: new Date().toISOString() });
  },
};

const write = (key: string, generation: ManagedGeneration) =>
  storeInBrowser(key, JSON.stringify(generation));

function forgetOld() {
  for (const key of Object.keys(localStorage)) {
    if (!key.startsWith(prefix())) continue;
    const { updatedAt = '' } = read(key) ?? {};
    if (!(Date.now() - Date.parse(updatedAt) < KEPT_MS)) localStorage.removeItem(key);
  }
}
