import { randomBytes } from 'node:crypto';
import {
  closeSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import type { Account, GatewayScope } from './account.ts';

interface AccountData {
  /** The key that signs all tokens, kept so that users stay signed in after a restart. */
  secret: string;
  accounts: Record<string, Account>;
}

export type AccountFile = ReturnType<typeof openAccountFile>;

/**
 * The file with the accounts of all sandbox servers that use this folder. Nothing is kept in
 * memory: each change reads the file again under a lock, so that servers running at the same time
 * don't overwrite each other's changes.
 */
export function openAccountFile(folder: string) {
  mkdirSync(folder, { recursive: true });
  const path = join(folder, 'cloud.json');
  const lock = `${path}.lock`;

  function readText() {
    try {
      return readFileSync(path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
      throw error;
    }
  }

  function parse(text: string): AccountData {
    if (!text) return { secret: randomBytes(32).toString('base64url'), accounts: {} };
    try {
      return JSON.parse(text);
    } catch {
      renameSync(path, `${path}.damaged-${Date.now()}`);
      return parse('');
    }
  }

  function change<Result>(edit: (data: AccountData) => Result): Result {
    takeLock(lock);
    try {
      const before = readText();
      const data = parse(before);
      const result = edit(data);
      const after = JSON.stringify(data, null, 2);
      if (after !== before) {
        writeFileSync(`${path}.tmp`, after, { mode: 0o600 });
        renameSync(`${path}.tmp`, path);
      }
      return result;
    } finally {
      rmSync(lock, { force: true });
    }
  }

  const secret = change((data) => data.secret);
  const accounts = () => Object.values(parse(readText()).accounts);
  return {
    secret,
    find: (uid: string) => accounts().find((account) => account.uid === uid),
    findByEmail: (email: string) => accounts().find((account) => account.email === email),
    /** The account and the scope that a gateway key belongs to. */
    findGatewayKey(apiKey: string) {
      for (const account of accounts()) {
        for (const [scope, key] of Object.entries(account.gatewayKeys)) {
          if (key.apiKey === apiKey) return { account, scope: scope as GatewayScope };
        }
      }
    },
    /** Adds the account and returns true, or returns false when its e-mail address is taken. */
    add: (account: Account) =>
      change(({ accounts }) => {
        if (Object.values(accounts).some(({ email }) => email === account.email)) return false;
        accounts[account.uid] = account;
        return true;
      }),
    /** Changes one account and returns the result of `edit`. */
    edit: <Result>(uid: string, edit: (account: Account) => Result) =>
      change(({ accounts }) => {
        const account = accounts[uid];
        if (!account) throw new Error(`No account ${uid}`);
        return edit(account);
      }),
  };
}

const LOCK_ABANDONED_AFTER_MS = 2000;

/** Waits for the lock file by blocking, which is fine as a change takes only a few milliseconds. */
function takeLock(lock: string) {
  for (;;) {
    try {
      closeSync(openSync(lock, 'wx'));
      return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
    const taken = statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    if (Date.now() - taken > LOCK_ABANDONED_AFTER_MS) rmSync(lock, { force: true });
    else Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2);
  }
}
