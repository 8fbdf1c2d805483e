import { rmSync } from 'node:fs';
import type { AccountUser } from '../../shared/account-session.ts';
import type { ProjectAccount } from '../../shared/library-documents.ts';
import { normalizeAccount } from '../services/library/workflow-accounts.ts';
import { readJson, writeJson } from '../utils/files.ts';

const VALID_MS = 30 * 24 * 60 * 60 * 1000;

export type LocalAccountCache = ReturnType<typeof createLocalAccountCache>;

/**
 * Remembers the account that was last verified online, so that its local projects can be opened before
 * the account service has answered. It gives no access to the cloud.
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
