/*
 * Tests what happens to media that are still on their way when another project is opened. The
 * canvas store and the pending media are real, while notes, stored projects and the view are
 * mocked, so the tests read the calls that reach those mocks. Each test subscribes first, since
 * the switch of projects is noticed only by that subscription, and ends it last.
 */
import { expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { createBlankNode } from '../../document/node-factory.ts';
import { CARD_GAP } from '../../document/places/find-room.ts';
import { getNodeHeight } from '../../document/places/node-size.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { showNote } from '../../ui/alerts.tsx';
import { project } from '../../workflow/index.ts';
import { addMedia } from '../uploads/add-media.ts';
import {
  addPendingMedia,
  changeProjectOfMedium,
  keepPendingMediaWithProjects,
  removePendingMedia,
} from './pending-media.ts';

vi.mock('../../ui/alerts.tsx', () => ({ showNote: vi.fn(), showOutcome: vi.fn() }));
vi.mock('../../workflow/index.ts', () => ({
  project: { changeStoredProject: vi.fn(async () => {}) },
}));
vi.mock('../view/focus.ts', () => ({ keepInSight: () => () => {} }));

/**
 * Without an id, the canvas counts as one that was never saved.
 */
const open = (workflowId?: string) => canvas.open(EMPTY_DOCUMENT, workflowId ? { workflowId } : {});
const title = (name: string) => () => [{ kind: 'title' as const, title: name }];

test('what is on its way finds its project, open or left', async () => {
  const stop = keepPendingMediaWithProjects();
  open('film');
  addPendingMedia([{ id: 'lake', name: 'Lake', kind: 'image' }]);
  open('other');
  // The second switch leaves a canvas that the medium doesn't belong to, and must not replace its
  // remembered project.
  open('third');
  const changes = title('With a lake');
  await changeProjectOfMedium('lake', changes);
  expect(project.changeStoredProject).toHaveBeenCalledExactlyOnceWith('film', changes);
  expect(canvas.getState().title).toBe(EMPTY_DOCUMENT.title);
  // Back in its own project, the medium changes the open canvas directly instead of the stored
  // project.
  open('film');
  await changeProjectOfMedium('lake', changes);
  expect(canvas.getState().title).toBe('With a lake');
  expect(showNote).not.toHaveBeenCalled();
  // The store is shared by the tests of this file, so the medium would otherwise still be pending
  // in the next one.
  removePendingMedia(['lake']);
  stop();
});

test('who leaves an empty canvas that never was a project hears once where its files will be', () => {
  const stop = keepPendingMediaWithProjects();
  open();
  addPendingMedia([
    { id: 'river', name: 'River', kind: 'audio', place: { x: 0, y: 0 } as CanvasPoint },
  ]);
  open('film');
  // Leaving a second canvas must not repeat the note, since the medium didn't belong to that one.
  open('other');
  expect(showNote).toHaveBeenCalledExactlyOnceWith(
    'Files still on their way will be in the history. Add sounds again.',
  );
  stop();
});

test('what arrives after its project was left covers none of the nodes there', async () => {
  const stop = keepPendingMediaWithProjects();
  open('film');
  // Stays unresolved until the other project is open, so that the file arrives too late for its
  // own canvas.
  const river = Promise.withResolvers<WorkflowNode>();
  const adding = addMedia([{ name: 'River', kind: 'audio', load: () => river.promise }], {
    arrange: (nodes) => [...nodes],
  });
  open('other');
  river.resolve(createBlankNode('Audio', 0, 0));
  await adding;
  // The mock doesn't run the function that it receives, so the test runs it on a document with one
  // picture.
  const [, changesFor] = vi.mocked(project.changeStoredProject).mock.lastCall!;
  const lake = createBlankNode('Image', 0, 0);
  // Both nodes start at 0, 0. The sound is expected above the picture, moved up by its own height
  // and the gap: a height of 100 and a gap of 20 would give -120.
  const y = -Math.round(getNodeHeight(createBlankNode('Audio', 0, 0)) + CARD_GAP);
  expect(changesFor({ ...EMPTY_DOCUMENT, nodes: [lake] })).toMatchObject([
    { kind: 'add', nodes: [{ type: 'Audio', y }] },
  ]);
  stop();
});
