import type { ManagedGeneration, NewGeneration } from '../../../shared/managed-generations.ts';
import { browserAccount } from './account.ts';
import { storeInBrowser } from './page-storage.ts';

const KEPT_MS = 7 * 24 * 60 * 60_000;

const prefix = () =>
  `morlavex.generation:${encodeURIComponent(browserAccount().current()?.id ?? '')}:`;

function read(key: string): ManagedGeneration | undefined {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

/**
 * The orders for managed models that the account has sent from this browser. Each is recorded before it
 * is sent, so that a reloaded page doesn't send and pay for it again.
 */
export const generationRecords = {
  find: (jobId: string) => read(prefix() + jobId),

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
    write({
      ...job,
      startedAt,
      updatedAt: startedAt,
      status: 'running',
      userId: null,
      ...nothingYet,
    });
  },

  change(jobId: string, change: Partial<ManagedGeneration>) {
    const known = read(prefix() + jobId);
    if (known) write({ ...known, ...change, updatedAt: new Date().toISOString() });
  },
};

const write = (generation: ManagedGeneration) =>
  storeInBrowser(prefix() + generation.jobId, JSON.stringify(generation));

function forgetOld() {
  for (const key of Object.keys(localStorage)) {
    if (!key.startsWith(prefix())) continue;
    const { updatedAt = '' } = read(key) ?? {};
    if (!(Date.now() - Date.parse(updatedAt) < KEPT_MS)) localStorage.removeItem(key);
  }
}
