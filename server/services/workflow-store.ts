import { dirname, join } from 'node:path';
import type { ProjectAccount, RememberedAccount } from '../../shared/library-documents.ts';
import {
  DamagedFile,
  keepDamagedCopy,
  readJson,
  withFolderLock,
  writeJson,
} from '../utils/files.ts';

export type { ProjectAccount, RememberedAccount };

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** The account with all its fields as trimmed text, or nothing when it has no id. */
export function normalizeAccount(account: unknown): ProjectAccount | undefined {
  const { id, email, displayName, photoURL } = (account ?? {}) as Record<string, unknown>;
  const normalized = {
    id: trimmed(id),
    email: trimmed(email),
    displayName: trimmed(displayName),
    photoURL: trimmed(photoURL),
  };
  return normalized.id ? normalized : undefined;
}

/** Puts the account at the head of the library's account registry, beside the workflows folder. */
export function rememberWorkflowAccount(
  workflowsDir: string,
  account: unknown,
): RememberedAccount | undefined {
  const normalized = normalizeAccount(account);
  if (!normalized) return undefined;
  const registry = registryOf(workflowsDir);
  return withFolderLock(dirname(registry), () => {
    const known = readRegistry(registry);
    if (known === 'damaged') keepDamagedCopy(registry);
    const entry = { ...normalized, lastSeenAt: new Date().toISOString() };
    const others = known === 'damaged' ? [] : known.filter(({ id }) => id !== entry.id);
    writeJson(registry, [entry, ...others]);
    return entry;
  });
}

/** The accounts seen on this device, the most recent first. */
export function listWorkflowAccounts(workflowsDir: string): RememberedAccount[] {
  const known = readRegistry(registryOf(workflowsDir));
  return known === 'damaged' ? [] : known;
}

const registryOf = (workflowsDir: string) => join(dirname(workflowsDir), 'accounts.json');

function readRegistry(registry: string): RememberedAccount[] | 'damaged' {
  try {
    const entries = readJson(registry) ?? [];
    if (!Array.isArray(entries)) return 'damaged';
    return entries.filter((entry) => typeof entry?.id === 'string' && entry.id !== '');
  } catch (error) {
    if (error instanceof DamagedFile) return 'damaged';
    throw error;
  }
}
