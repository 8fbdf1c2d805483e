/*
 * Checks which state outlasts a change of account, in the page's stores and in the browser's
 * storage. The module under test remembers its owner from one test to the next, so each test
 * begins with a fresh fake storage and a sign-out.
 */
import { beforeEach, expect, test } from 'vitest';
import { fakeBrowser } from '../session/fakes.ts';
import {
  createAccountStore,
  createWindowStore,
  forgetAccount,
  forgetOtherAccounts,
  watchAccount,
} from './kept-for-account.ts';

let stored: Map<string, string>;
beforeEach(() => {
  stored = fakeBrowser();
  forgetAccount();
});

const LOG = 'morlavex.api.logs.v1';

test('somebody else finds nothing, and the same person everything', () => {
  const message = createAccountStore(() => ({ text: '' }));
  const theme = createWindowStore(() => ({ name: 'dark' }));
  const write = () => {
    message.setState({ text: 'for Ada' });
    theme.setState({ name: 'light' });
    stored.set(LOG, 'of Ada');
  };
  forgetOtherAccounts('ada');
  write();
  const isSameAccount = watchAccount();
  // Ada signs in again after her session has expired.
  forgetOtherAccounts('ada');
  expect([message.getState().text, stored.get(LOG), isSameAccount()]).toEqual([
    'for Ada',
    'of Ada',
    true,
  ]);
  // Only the theme stays as written, because stores of the window aren't reset with the account.
  const nothing = ['', undefined, false, 'light'];
  const found = () => [
    message.getState().text,
    stored.get(LOG),
    isSameAccount(),
    theme.getState().name,
  ];
  forgetOtherAccounts('bob');
  expect(found()).toEqual(nothing);
  write();
  forgetAccount();
  expect(found()).toEqual(nothing);
});

test('another tab’s new account keeps what it has stored, and an earlier one’s is removed at a start', () => {
  stored.set(LOG, 'of somebody');
  forgetOtherAccounts('ada');
  expect(stored.has(LOG)).toBe(false);
  // Changing the entry directly plays the other tab: this page still holds the work of "ada", but
  // the storage already names "bob", so its entries stay.
  stored.set('morlavex.storage-owner.v1', 'bob');
  stored.set(LOG, 'of Bob');
  forgetOtherAccounts('bob');
  expect(stored.get(LOG)).toBe('of Bob');
});
