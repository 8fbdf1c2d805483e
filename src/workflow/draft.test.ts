/*
 * Checks which changes of a kept draft are applied to a stored project, when the person has to
 * choose between the two, and what a draft records of a changed canvas.
 */
import { expect, test } from 'vitest';
import type { KeptDraft } from '../../shared/draft.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { draftOf, restoreDraft } from './draft.ts';

/**
 * The title carries the version, so the restored title tells which change was applied last.
 */
const change = (version: number) => ({ version, draft: { title: `change ${version}` } });
const draft: KeptDraft = {
  workflowId: 'w',
  openingId: 'mine',
  isWhole: false,
  base: { revision: 3, openingId: 'before' },
  changes: [change(1), change(2)],
};
/**
 * `version` is the last change that the saving opening had stored. With 1, only change 2 is still
 * missing, and with 2 nothing is.
 */
const savedAs = (revision: number, id: string, version = 1) => ({
  revision,
  opening: { id, version, revision },
});
/**
 * With `begunAt`, times decide instead of revisions, with a tolerance of two seconds. Begun at
 * second 10, the draft is newer than a save at 0 (0 + 2 < 10) but not than one at 9 (9 + 2 > 10).
 */
const older = { ...draft, openingId: '', begunAt: Date.parse('2026-12-01T10:00:10Z') };

test.each([
  ['the project that it changes', savedAs(3, 'before'), draft, 'change 2'],
  ['a save of its own, all but what came later', savedAs(4, 'mine', 1), draft, 'change 2'],
  ['a save of its own that has everything', savedAs(4, 'mine', 2), draft, undefined],
  [
    'a project saved before an older draft',
    { updatedAt: '2026-12-01T10:00:00Z' },
    older,
    'change 2',
  ],
  ['a project saved with an older draft', { updatedAt: '2026-12-01T10:00:09Z' }, older, undefined],
])('on %s', (_case, stored, kept, title) => {
  expect(restoreDraft(EMPTY_DOCUMENT, stored, kept)?.canvas.title).toBe(title);
});

test.each([
  ['a newer project', savedAs(4, 'other')],
  ['another one of the same revision', savedAs(3, 'other')],
  ['an older backup', savedAs(2, 'before')],
])('beside %s, the person chooses between it and the changes', (_case, stored) => {
  for (const isWhole of [false, true]) {
    expect(restoreDraft(EMPTY_DOCUMENT, stored, { ...draft, isWhole })).toMatchObject({
      canvas: { title: 'change 2' },
      isChangedElsewhere: true,
    });
  }
  // The view is left out when the contents are compared, so having moved only the view is no
  // reason to ask.
  const view = { version: 1, draft: { viewport: { x: 9, y: 9, zoom: 1 } } };
  expect(restoreDraft(EMPTY_DOCUMENT, stored, { ...draft, changes: [view] })).toBeUndefined();
});

test('a draft has each field of the canvas that has changed, also one that was cleared', () => {
  const noted = { ...EMPTY_DOCUMENT, note: 'Of a later version', title: 'A film' };
  expect(draftOf(EMPTY_DOCUMENT, noted)).toEqual({ note: 'Of a later version', title: 'A film' });
  expect(draftOf(noted, { ...noted, note: undefined } as never)).toEqual({ note: null });
});
