import { rmSync } from 'node:fs';
import type { AccountUser } from '../../shared/account-session.ts';
import type { ProjectAccount } from '../../shared/library-documents.ts';
import { normalizeAccount } from '../services/library/workflow-accounts.ts';
import { readJson, writeJson } from '../utils/files.ts';

const VALID_MS = 30 * 24 * 60 * 60 * 1000;

export type LocalAccountCache = ReturnType<typeof createLocalAccountCache>;

/**
 * Remembers who was last verified online, so that the next start need not wait for the account
 * service. It recognises the owner of the local projects and opens nothing in the cloud.
 */
export function createLocalAccountCache(file: string, clock: () => number = Date.now) {
  return {
    save(user: AccountUser) {
      const account = user.firebaseUid ? accountOf(user, user.firebaseUid) : undefined;
      if (account) writeJson(file, { account, verifiedAt: clock() }, { secret: true });
    },

    restore(firebaseUid: string): ProjectAccount | undefined {
      const { account, verifiedAt } = readRecord(file);
      const age = clock() - Number(verifiedAt ?? Number.NaN);
      const isValid = age >= 0 && age < VALID_MS;
      const stored = normalizeAccount(account);
      return isValid && stored?.id === firebaseUid ? stored : undefined;
    },

    clear() {
      rmSync(file, { force: true });
    },
  };
}

export const accountOf = ({ email, displayName, name, photoURL }: AccountUser, id?: string) =>
  normalizeAccount({ id, email, displayName: displayName || name, photoURL });

function readRecord(file: string): { account?: unknown; verifiedAt?: unknown } {
  try {
    return readJson(file) ?? {};
  } catch {
    return {};
  }
}
