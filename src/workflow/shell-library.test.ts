/*
 * Checks that drafts and queue entries written after a session has ended still belong to the
 * person who was signed in last. The first test runs as a browser and looks into the storage map.
 * The second provides `window.morlavex` and records which account each command names.
 */
import { expect, test, vi } from 'vitest';
import { storageOf } from '../../tests/kit/several-pages.ts';
import { setBrowserAccount } from '../backend/browser/account.ts';
import { forgetOtherAccounts } from '../backend/kept-for-account.ts';
import { queueStorage } from '../backend/queue-storage.ts';
import { shellLibrary } from './shell-library.ts';

const stored = new Map<string, string>();
vi.stubGlobal(
  'localStorage',
  storageOf(() => stored),
);
vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {} });

const signIn = (id?: string) =>
  setBrowserAccount({
    current: () => (id ? { id, email: '', displayName: '', photoURL: '' } : undefined),
    known: () => [],
    idToken: async () => null,
    ensureManagedProvider: async () => {},
  });

const writeLastWords = () =>
  shellLibrary.appendDraft({
    workflowId: 'film',
    opening: { id: 'opening', version: 1 },
    draft: { nodes: [] } as never,
    start: { isWhole: true },
  });

test('the last words and orders of a session that has ended by itself are found only by their person', async () => {
  vi.stubGlobal('window', { addEventListener() {} });
  signIn('ada');
  forgetOtherAccounts('ada');
  // Signs out without calling `forgetOtherAccounts`, which is how a session ends by itself. The
  // work that follows must still count as Ada's.
  signIn();
  await writeLastWords();
  queueStorage.setItem('queue:film', '{"queue":[]}');
  await expect.poll(() => stored.size).toBe(3);
  // Bob looks first and must find nothing. That Ada finds the draft afterwards also shows that his
  // attempt didn't remove it.
  for (const [id, openingId] of [
    ['bob', undefined],
    ['ada', 'opening'],
  ] as const) {
    signIn(id);
    expect((await shellLibrary.readDraft('film'))?.openingId).toBe(openingId);
  }
  expect([...stored.keys()].filter((key) => key.startsWith('morlavex.queue:ada:'))).toHaveLength(1);
});

test('in the desktop application, they say whose they are', async () => {
  const sent = new Map<string, unknown>();
  // Payload and answer are JSON strings. Only the account of the latest call is kept for each
  // command.
  const invoke = async (name: string, payload: string) => {
    sent.set(name, JSON.parse(payload).accountId);
    return '{"ok":true}';
  };
  vi.stubGlobal('window', { morlavex: { invoke } });
  forgetOtherAccounts('ada');
  await writeLastWords();
  // The owner has to be settled when the entry is written, because Bob is already signed in when
  // it is sent.
  queueStorage.setItem('queue:film', '{"queue":[{}]}');
  // Somebody else signs in before the queue is sent.
  forgetOtherAccounts('bob');
  await expect
    .poll(() => [...sent])
    .toEqual([
      ['append-draft', 'ada'],
      [expect.stringContaining('queue'), 'ada'],
    ]);
});
