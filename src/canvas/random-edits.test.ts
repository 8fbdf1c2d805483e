/*
 * Applies seeded random edits to the canvas store, then walks the whole undo history back and
 * forward. After each edit the document must be valid, and every edit that adds a step to the
 * history leaves a copy of the document to compare with. The edits act on the store the test reads
 * and choose their targets from its current nodes and groups.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { chooseSeeds, createRandom, type Random } from '../../tests/kit/random.ts';
import { expectValidCanvas } from '../../tests/kit/valid-canvas.ts';
import { connectNodes, disconnectNodes } from '../document/changes/connecting.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { remapPastedNodes } from '../document/files/pasted-nodes.ts';
import { centreNodesOn } from '../document/places/place-nodes.ts';
import { canvas } from '../document/store.ts';
import { duplicate, duplicateWithResults } from './actions/duplicate.ts';
import { alignNodes, groupNodes, renameGroup, ungroupNodes } from './actions/group.ts';
import { combine, split } from './actions/image-stack.ts';
import { showResult } from './actions/show-result.ts';

/** There is no window whose view could follow. */
vi.mock('./view/focus.ts', async (original) => ({
  ...(await original<object>()),
  revealNodes: () => {},
  revealNewNodes: () => {},
}));

const seeds = chooseSeeds('MORLAVEX_RANDOM_EDITS', 25);
/** The number of steps that undo keeps. */
const STEPS = 50;

// Lookups in the page find nothing here, so code that asks for an element gets null or an empty
// list.
beforeEach(() => {
  vi.stubGlobal('document', { querySelector: () => null, querySelectorAll: () => [] });
});

const nodes = () => canvas.getState().nodes;
const ids = () => nodes().map(({ id }) => id);

/**
 * Makes nodes n0 to n7. Image fills three of the five entries, since combining, splitting and
 * switching results need pictures.
 */
function startingNodes(random: Random): WorkflowNode[] {
  return Array.from({ length: 8 }, (_, i) => {
    const type = random.pick(['Text', 'Image', 'Image', 'Image', 'Video'] as const);
    const place = {
      x: Math.round(random.between(0, 4000)),
      y: Math.round(random.between(0, 3000)),
    };
    if (type !== 'Image') return makeNode(`n${i}`, type, place);
    const urls = ['a', 'b', 'c'].map((name) => `/library/images/${i}${name}.png`);
    // Without the chance this is false, and spreading false adds no fields.
    const several = random.chance(0.4) && { resultUrls: urls, carouselIndex: 1 };
    return makeNode(`n${i}`, type, {
      ...place,
      ...several,
      status: 'success',
      resultUrl: urls[0],
      prompt: `Picture ${i}`,
    });
  });
}

/** A few neighbouring nodes of the list. */
function some(random: Random, most = 4) {
  // The slice may run past the end: with 8 ids, a start of 6 and a draw of 3.2, it asks for 6 to
  // 10 and yields the last two. An empty canvas yields an empty list.
  const all = ids();
  const start = Math.floor(random.between(0, all.length));
  return all.slice(start, start + 1 + Math.floor(random.between(0, most)));
}

const edits: Record<string, (random: Random) => void> = {
  move: (random) =>
    canvas.edit({ kind: 'move', ids: some(random), dx: random.between(-90, 90), dy: 7 }),
  group: (random) => groupNodes.run({ nodeIds: some(random) }),
  ungroup(random) {
    const { groups } = canvas.getState();
    if (groups.length > 0) ungroupNodes.run({ nodeIds: random.pick(groups).nodeIds });
  },
  rename(random) {
    const { groups } = canvas.getState();
    if (groups.length > 0) renameGroup(random.pick(groups).id, `Group ${random.between(0, 9)}`);
  },
  align: (random) => alignNodes(some(random), random.pick(['row', 'column', 'grid'])),
  connect(random) {
    if (nodes().length > 0) {
      // Both draws are independent, so the single id can also be among the several.
      canvas.edit(connectNodes(some(random), random.pick(ids()), nodes()));
    }
  },
  disconnect(random) {
    // Without any connected node there is nothing to pick, and the edit does nothing.
    const child = random.pick(nodes().filter(({ parentIds }) => parentIds.length > 0));
    if (!child) return;
    const connection = { parentId: random.pick(child.parentIds), childId: child.id };
    canvas.edit(disconnectNodes(connection, nodes()));
  },
  remove: (random) => canvas.edit({ kind: 'remove', ids: some(random, 2) }),
  duplicate: (random) => duplicate.run({ nodeIds: some(random, 2) }),
  duplicateWithResults: (random) => duplicateWithResults.run({ nodeIds: some(random, 2) }),
  paste(random) {
    const chosen = some(random, 2);
    const copied = nodes().filter(({ id }) => chosen.includes(id));
    if (copied.length === 0) return;
    const pasted = centreNodesOn(remapPastedNodes(copied), { x: 0, y: 0 });
    canvas.edit({ kind: 'add', nodes: pasted });
  },
  combine: (random) => combine.run({ nodeIds: some(random, 6) }),
  split: (random) => split.run({ nodeIds: [random.pick(ids()) ?? ''] }),
  showResult(random) {
    const node = random.pick(nodes().filter(({ resultUrls }) => resultUrls));
    if (node) showResult(node.id, Math.floor(random.between(0, node.resultUrls?.length ?? 0)));
  },
  patch(random) {
    const id = random.pick(ids());
    if (id) canvas.edit({ kind: 'patch', id, patch: { title: `${random.between(0, 9)}` } });
  },
};

test.each(seeds)(
  'undo brings back every canvas before it, and redo every one after (%i)',
  (seed) => {
    const random = createRandom(seed);
    canvas.open(EMPTY_DOCUMENT);
    canvas.edit({ kind: 'add', nodes: startingNodes(random) });
    // Opening the document anew empties the history. Otherwise adding the starting nodes would be
    // a step as well, and the last undo below would not return false.
    canvas.open(canvas.getDocument());

    const documents = [canvas.getDocument()];
    const names: string[] = [];
    // Stops at 51 documents, the start and 50 steps, because a further step would push the oldest
    // out of reach. The limit of 200 tries ends runs in which many edits change nothing.
    while (documents.length <= STEPS && names.length < 4 * STEPS) {
      const name = random.pick(Object.keys(edits));
      names.push(name);
      edits[name]?.(random);
      // Keeps the next edit out of this step, as each document needs an undo step of its own.
      canvas.endStep();
      expectValidCanvas(canvas.getDocument());
      // With 3 documents the history holds 2 steps. Still 2 means that the edit recorded nothing;
      // 3 means a new document to keep.
      if (canvas.getState().history.past.length < documents.length) continue;
      documents.push(canvas.getDocument());
    }
    // The last document is the present canvas, so undo starts with the one before it.
    for (const document of documents.slice(0, -1).reverse()) {
      expect(canvas.undo(), names.join(' ')).toBe(true);
      expect(canvas.getDocument()).toEqual(document);
    }
    expect(canvas.undo()).toBe(false);
    for (const document of documents.slice(1)) {
      canvas.redo();
      expect(canvas.getDocument()).toEqual(document);
    }
  },
);
