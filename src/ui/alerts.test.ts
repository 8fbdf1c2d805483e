/*
 * Checks that the outcome of slow work is withheld once another account has taken over the window.
 * Spoken sentences stand in for notices, since showing a notice also speaks it.
 */
import { expect, test, vi } from 'vitest';
import { forgetOtherAccounts } from '../backend/kept-for-account.ts';
import { showOutcome } from './alerts.tsx';
import { speak } from './spoken-news.tsx';

vi.mock('./spoken-news.tsx', () => ({ speak: vi.fn() }));

const succeed = async (sentence: string) => sentence;
async function fail(reason: string): Promise<void> {
  throw new Error(reason);
}

test('only the person who began something is told how it has ended', async () => {
  forgetOtherAccounts('ada');
  await showOutcome(succeed('Ada’s film is saved'));
  await showOutcome(fail('Ada’s film has failed'));
  // Both calls note the account before they first wait, so they belong to ada although they settle
  // after the switch to bob.
  const late = [showOutcome(succeed('Ada’s picture is saved')), showOutcome(fail('It has failed'))];
  forgetOtherAccounts('bob');
  await Promise.all(late);
  expect(vi.mocked(speak).mock.calls).toEqual([['Ada’s film is saved'], ['Ada’s film has failed']]);
});
