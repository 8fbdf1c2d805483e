/*
 * Runs the account callbacks against real files in a temporary folder, with a clock that the tests
 * can move. Each `start()` makes a new session holder over the same paths, so whatever a second
 * start knows must come from disk. The cases cover the age and owner of the remembered account,
 * damaged files, signing out and failures to save.
 */
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { listWorkflowAccounts } from '../services/library/workflow-accounts.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { createAccountCallbacks } from './account-callbacks.ts';
import { createSessionHolder } from './held-session.ts';
import { createLocalAccountCache } from './local-account-cache.ts';

const DAY = 24 * 60 * 60 * 1000;
/**
 * Has two ids on purpose. The `firebaseUid` takes precedence, so the account below has the id
 * `ann` and not `cloud-1`.
 */
const ann = { firebaseUid: 'ann', id: 'cloud-1', email: 'ann@example.org', name: 'Ann' };
const annsAccount = { id: 'ann', email: 'ann@example.org', displayName: 'Ann', photoURL: '' };

let root: string;
/**
 * Read through a function at each use, so changing it also affects callbacks that exist already.
 */
let now: number;
beforeEach(() => {
  root = temporaryFolder('accounts');
  now = 100 * DAY;
});
afterEach(() => {
  vi.restoreAllMocks();
});

const file = () => join(root, 'user-data/local-account.json');
const workflowsDir = () => join(root, 'library/workflows');

/** Creates the callbacks anew, as after a restart. */
const start = () =>
  createAccountCallbacks({
    session: createSessionHolder(),
    workflowsDir: workflowsDir(),
    cache: createLocalAccountCache(file(), () => now),
    traceStartup: () => {},
  });

test('a verified account opens its projects again at the next start', () => {
  // The cast smuggles in a token. The exact comparison below proves that it is not written to the
  // file.
  start().onAuthenticatedAccount({ ...ann, idToken: 'secret' } as typeof ann);
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toEqual({
    account: annsAccount,
    verifiedAt: now,
  });
  // The mask removes the file type bits, leaving read and write for the owner only. Windows has no
  // such permission bits.
  if (process.platform !== 'win32') expect(statSync(file()).mode & 0o777).toBe(0o600);

  const accounts = start();
  expect(accounts.getActiveAccount()).toBeUndefined();
  expect(accounts.onRestoreLocalAccount('ann')).toEqual({ restored: true });
  expect(accounts.getActiveAccount()).toMatchObject(annsAccount);
  expect(listWorkflowAccounts(workflowsDir())).toMatchObject([annsAccount]);
});

// The limit itself is excluded: saved at day 100, a record is restored until one millisecond
// before day 130.
test.each([
  { name: 'a younger record', id: 'ann', age: 30 * DAY - 1, restored: true },
  { name: 'a record of 30 days', id: 'ann', age: 30 * DAY, restored: false },
  { name: 'a record from the future', id: 'ann', age: -1, restored: false },
  { name: "somebody else's record", id: 'ben', age: 0, restored: false },
])('$name is restored: $restored', ({ id, age, restored }) => {
  const accounts = start();
  accounts.onAuthenticatedAccount(ann);
  // Moved after saving, so the record keeps its old time and appears `age` milliseconds old.
  now += age;
  expect(accounts.onRestoreLocalAccount(id)).toEqual({ restored });
  expect(accounts.getActiveAccount()?.id).toBe(restored ? 'ann' : undefined);
});

test('restores nothing from a damaged file, and nothing after a sign-out', () => {
  const accounts = start();
  accounts.onAuthenticatedAccount(ann);
  writeFileSync(file(), '{"account":');
  expect(accounts.onRestoreLocalAccount('ann')).toEqual({ restored: false });

  // Writes a good record over the damaged one, so that the next failed restore can only be due to
  // the sign-out.
  accounts.onAuthenticatedAccount(ann);
  accounts.onClearAuthenticatedAccount();
  expect(accounts.getActiveAccount()).toBeUndefined();
  expect(accounts.onRestoreLocalAccount('ann')).toEqual({ restored: false });
  // A second sign-out finds nothing left to clear and must not throw.
  accounts.onClearAuthenticatedAccount();
});

test('an account known only to the cloud works without being remembered', () => {
  const accounts = start();
  // Without a `firebaseUid` the cloud id becomes the account's id, and no record is written for a
  // restore.
  accounts.onAuthenticatedAccount({ id: 'cloud-1' });
  expect(accounts.getActiveAccount()?.id).toBe('cloud-1');
  expect(existsSync(file())).toBe(false);
});

test('a sign-in stands when it cannot be remembered', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // A file where the folder should be makes saving fail, which must be logged without undoing the
  // sign-in.
  writeFileSync(join(root, 'user-data'), 'a file in place of the folder');
  const accounts = start();
  accounts.onAuthenticatedAccount(ann);
  expect(accounts.getActiveAccount()?.id).toBe('ann');
  expect(log).toHaveBeenCalledWith(
    '[Auth] Local account cache unavailable:',
    expect.stringMatching(/./),
  );
});
