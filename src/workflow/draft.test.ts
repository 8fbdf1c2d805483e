import { expect, test } from 'vitest';
import type { KeptDraft } from '../../shared/draft.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { restoreDraft } from './draft.ts';

const change = (version: number) => ({ version, draft: { title: `change ${version}` } });
const draft: KeptDraft = {
  workflowId: 'w',
  openingId: 'mine',
  isWhole: false,
  base: { revision: 3, openingId: 'before' },
  changes: [change(1), change(2)],
};
const savedAs = (revision: number, id: string, version = 1) => ({
  revision,
  opening: { id, version, revision },
});
const older = { ...draft, openingId: '', begunAt: Date.parse('2026-12-01T10:00:10Z') };

test.each([
  ['the project that it changes', savedAs(3, 'before'), draft, 'change 2'],
  ['a save of its own, all but what came later', savedAs(4, 'mine', 1), draft, 'change 2'],
  ['a save of its own that has everything', savedAs(4, 'mine', 2), draft, undefined],
  ['a newer project', savedAs(4, 'other'), draft, undefined],
  ['another one of the same revision', savedAs(3, 'other'), draft, undefined],
  ['an older backup', savedAs(2, 'before'), draft, undefined],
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

test('a whole canvas is shown beside the newer project, for the person to choose', () => {
  const whole = { ...draft, isWhole: true };
  expect(restoreDraft(EMPTY_DOCUMENT, savedAs(4, 'other'), whole)).toMatchObject({
    canvas: { title: 'change 2' },
    isChangedElsewhere: true,
  });
});
