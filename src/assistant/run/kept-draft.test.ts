/*
 * Plays restarts of the window against a fake browser, to see which draft keepDraft brings back
 * from storage, and for which account.
 */
import { expect, test } from 'vitest';
import { forgetOtherAccounts } from '../../backend/kept-for-account.ts';
import { fakeBrowser } from '../../session/fakes.ts';
import { attach, clearDraft, EMPTY_DRAFT, useDraft, writeDraft } from './draft.ts';
import { keepDraft } from './kept-draft.ts';

fakeBrowser();
let end = () => {};
function restartFor(account: string) {
  end();
  // Ending the subscription first keeps this reset from being stored over the kept message. The
  // reset is needed because keepDraft restores into an empty draft only.
  useDraft.setState(EMPTY_DRAFT);
  forgetOtherAccounts(account);
  end = keepDraft();
  const { text, attachments } = useDraft.getState();
  return [text, ...attachments.map(({ name }) => name)];
}

test('only an unsent message is there after a restart, with its media, and only for its writer', () => {
  restartFor('ada');
  writeDraft('A film of these ', 0);
  attach([
    { id: 'a', name: 'Lake', nodeId: 'lake', previewUrl: '/library/lake.png' },
    { id: 'b', name: 'Script', kind: 'project-document' },
  ]);
  expect(restartFor('ada')).toEqual(['A film of these ', 'Lake']);
  expect(restartFor('ada')).toEqual(['A film of these ', 'Lake']);
  clearDraft();
  expect(restartFor('ada')).toEqual(['']);
  writeDraft('Adas secret', 0);
  expect(restartFor('bob')).toEqual(['']);
  expect(restartFor('ada')).toEqual(['']);
  writeDraft('A boat', 0);
  // 24 characters times 50,000 make 1,200,000, above the limit of 1,000,000. "A boat" is removed
  // all the same.
  writeDraft('Too long for the storage'.repeat(50_000), 0);
  expect(restartFor('ada')).toEqual(['']);
});
