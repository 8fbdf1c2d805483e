import { dirname, join } from 'node:path';
import { textOf } from '../../../shared/fields.ts';
import type { ProjectAccount, RememberedAccount } from '../../../shared/library-documents.ts';
import {
  DamagedFile,
  readBeforeReplacing,
  readJson,
  withFolderLock,
  writeJson,
} from '../../utils/files.ts';

/** The account with trimmed fields; undefined when it has no id. */
export function normalizeAccount(account: unknown): ProjectAccount | undefined {
  const { id, email, displayName, photoURL } = (account ?? {}) as Record<string, unknown>;
  const normalized = {
    id: textOf(id),
    email: textOf(email),
    displayName: textOf(displayName),
    photoURL: textOf(photoURL),
  };
  return normalized.id ? normalized : undefined;
}

/** Puts the account first in the list of accounts that have used the library. */
export function rememberWorkflowAccount(
  workflowsDir: string,
  account: unknown,
): RememberedAccount | undefined {
  const normalized = normalizeAccount(account);
  if (!normalized) return undefined;
  const registry = registryOf(workflowsDir);
  return withFolderLock(dirname(registry), () => {
    const known = readBeforeReplacing(registry, readRegistry) ?? [];
    const entry = { ...normalized, lastSeenAt: new Date().toISOString() };
    writeJson(registry, [entry, ...known.filter(({ id }) => id !== entry.id)]);
    return entry;
  });
}

/** The accounts that have used the library on this computer, the latest first. */
export function listWorkflowAccounts(workflowsDir: string): RememberedAccount[] {
  try {
    return readRegistry(registryOf(workflowsDir));
  } catch (error) {
    if (error instanceof DamagedFile) return [];
    throw error;
  }
}

const registryOf = (workflowsDir: string) => join(dirname(workflowsDir), 'accounts.json');

function readRegistry(registry: string): RememberedAccount[] {
  const entries = readJson(registry) ?? [];
  if (!Array.isArray(entries)) throw new DamagedFile(registry, 'it holds no list');
  return entries.flatMap((entry) => {
    const account = normalizeAccount(entry);
    return account ? { ...entry, ...account } : [];
  });
}
