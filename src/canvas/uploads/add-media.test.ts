/*
 * Runs the real canvas store against uploads that the tests finish by hand, in an order unlike the
 * chosen one. Views, picture preparation and alerts are mocked, so only the timing and placing of
 * `addMedia` count.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { placeNearby } from '../../document/places/place-nodes.ts';
import { canvas } from '../../document/store.ts';
import { addMedia } from './add-media.ts';

// `addMedia` calls the result of `keepInSight` with nodes, so the mock has to return a function
// too.
vi.mock('../view/focus.ts', () => ({ keepInSight: () => () => {} }));
vi.mock('./prepare-picture.ts', () => ({ preparePicture: async () => {} }));
vi.mock('../../ui/alerts.tsx', () => ({
  showAlert: vi.fn(),
  showNote: vi.fn(),
  showOutcome: vi.fn(),
}));

const names = ['first', 'second', 'third'];
/** The upright photos of a phone, in a row that leaves little room between them. */
const photoOf = (name: string) =>
  makeNode(name, 'Image', { resultUrl: `/${name}`, resultAspectRatio: '3/4', status: 'success' });
const inRow = (nodes: readonly WorkflowNode[]) =>
  placeNearby(
    nodes.map((node, place) => ({ ...node, x: place * 380, y: 0 })),
    [],
  );

/** Each photo is loaded when the test says so. The page can't measure them before. */
function choosePhotos() {
  // One promise for each photo, so that a test can finish them in any order.
  const loads = names.map(() => Promise.withResolvers<void>());
  const sources = names.map((name, place) => ({
    name,
    kind: 'image' as const,
    load: () => loads[place]!.promise.then(() => photoOf(name)),
  }));
  return { sources, load: (place: number) => loads[place]!.resolve() };
}

beforeEach(() => canvas.open(EMPTY_DOCUMENT));
const there = () => canvas.getState().nodes;

test('photos that are read one after another stand side by side in the end', async () => {
  const { sources, load } = choosePhotos();
  const adding = addMedia(sources, { arrange: inRow });
  // Waiting for the count lets the 700 ms timer run out before the next photo loads, so the first
  // two are added separately.
  for (const [count, place] of [2, 0, 1].entries()) {
    load(place);
    await expect.poll(() => there().length).toBe(count + 1);
  }
  await adding;
  const places = there().map(({ id, x, y }) => [names.indexOf(id), x, y]);
  // The index leads each triple, so sorting restores the chosen order, with x at 0, 380 and 760.
  expect(places.toSorted()).toEqual([0, 1, 2].map((place) => [place, place * 380, 0]));
});

test('inputs come together and in the chosen order, whichever is read first', async () => {
  const { sources, load } = choosePhotos();
  const addInputs = vi.fn((nodes: readonly WorkflowNode[]) => [{ kind: 'add', nodes }] as const);
  const adding = addMedia(sources, { arrange: inRow, addInputs });
  load(1);
  load(2);
  // Longer than the 700 ms after which loaded photos would be added without `addInputs`. With it
  // no timer starts, so both wait for the first.
  await new Promise((done) => setTimeout(done, 1000));
  load(0);
  await adding;
  expect(addInputs).toHaveBeenCalledOnce();
  expect(there().map(({ id }) => id)).toEqual(names);
});
