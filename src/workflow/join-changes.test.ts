/*
 * Checks how the changes of two tabs to the same saved canvas are joined, and when the join gives
 * up with `undefined`. Most tests describe each tab by a list of changes and let `join` bring both
 * into the forms that `joinChanges` expects. Single cases cover results, settings, groups and
 * deletions, and a random run at the end checks the rules that hold for whatever was joined.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { createRandom } from '../../tests/kit/random.ts';
import { returnChoices } from '../document/changes/return-choices.ts';
import {
  applyChanges,
  type CanvasChange,
  type CanvasDocument,
  EMPTY_DOCUMENT,
} from '../document/document.ts';
import { readDocument } from '../document/files/read-document.ts';
import { createCanvas } from '../document/store.ts';
import { recoverGeneration } from '../generation/recovered-result.ts';
import { getActiveModelIds } from '../models/active-models.ts';
import { startWithModel } from '../models/start-model.ts';
import { joinChanges } from './join-changes.ts';
import { writeProject } from './project-file.ts';
import { withoutProgress } from './testing.ts';

/**
 * Sends a canvas through the project's file format and back, as if another tab had saved it and
 * this one had read it.
 */
const asStored = (canvas: CanvasDocument) => {
  const { nodes, ...rest } = writeProject(canvas);
  return readDocument({ ...rest, nodes: nodes.map(withoutProgress) });
};

/**
 * This tab's canvas stays as it is in memory, while the other tab starts from the stored form and
 * is stored again, because `joinChanges` compares everything in the form that reading gives.
 */
const join = (
  saved: CanvasDocument,
  mine: readonly CanvasChange[],
  theirs: readonly CanvasChange[],
) => joinChanges(saved, applyChanges(saved, mine), asStored(applyChanges(asStored(saved), theirs)));

const patch = (id: string, fields: Partial<WorkflowNode>): CanvasChange => ({
  kind: 'patch',
  id,
  patch: fields,
});
const group = (id: string, nodeIds: string[]): CanvasChange => ({
  kind: 'group',
  group: { id, nodeIds, label: id, alignment: 'row' },
});

/**
 * Node `a` waits for a result from the start, so a result can arrive in either tab. The other four
 * are idle.
 */
const canvas = applyChanges(EMPTY_DOCUMENT, [
  { kind: 'add', nodes: ['a', 'b', 'c', 'd', 'e'].map((id) => makeNode(id)) },
  patch('a', { status: 'loading', generationJobId: 'job', generationStartTime: 1 }),
]);
/**
 * Each tab gets its own query and settling time for the same file, so the copies of one result are
 * never literally equal: `fox.png?t=1` here and `fox.png?t=2` there.
 */
const arrived = (tab: number) =>
  patch('a', {
    status: 'success',
    resultUrl: `/library/fox.png?t=${tab}`,
    generationJobId: undefined,
    generationSettledAt: tab,
  });

test('a result that arrives here joins what another tab does meanwhile, also to the same node', () => {
  const words = patch('a', { prompt: 'A fox', x: 500 });
  expect(join(canvas, [arrived(1)], [words])?.nodes[0]).toMatchObject({
    prompt: 'A fox',
    x: 500,
    status: 'success',
    resultUrl: '/library/fox.png?t=1',
  });
  expect(join(canvas, [words], [arrived(2)])?.nodes[0]).toMatchObject({
    prompt: 'A fox',
    status: 'success',
    resultUrl: '/library/fox.png?t=2',
  });
  // Both tabs have waited for the same order.
  expect(join(canvas, [arrived(1)], [arrived(2)])).toBeDefined();
  // A deletion is joined only if the other tab has at most arranged the node. Here it has received
  // a result, which would be lost, so both directions give up.
  expect(join(canvas, [{ kind: 'remove', ids: ['a'] }], [arrived(2)])).toBeUndefined();
  expect(join(canvas, [arrived(1)], [{ kind: 'remove', ids: ['a'] }])).toBeUndefined();
});

test('an order that a closed tab never sent is not asked for again once another tab has made the card', () => {
  const pressed = { status: 'loading', generationJobId: 'unsent', generationStartTime: 5 } as const;
  const made = {
    status: 'success',
    resultUrl: '/library/fox.png',
    generationSettledAt: 9,
  } as const;
  // This tab has only the order, the other only the finished card. The join keeps the loading
  // state from here and takes the result's address from there.
  const joined = join(canvas, [patch('b', pressed)], [patch('b', made)])?.nodes[1];
  expect(joined).toMatchObject({ ...pressed, resultUrl: made.resultUrl });
  // Nothing is known of the order, but the node already has a result, so it ends as a success and
  // not with an error.
  expect(recoverGeneration(joined!, { status: 'none' }, 'unsent')).toMatchObject({
    status: 'success',
    errorMessage: undefined,
  });
});

test('a card moved in both tabs and a project renamed in both are no reason to ask', () => {
  const rename = (title: string): CanvasChange => ({ kind: 'title', title });
  const joined = join(
    canvas,
    [patch('b', { x: 1 }), rename('Herons')],
    [patch('b', { x: 2, prompt: 'A heron' }), rename('Cranes')],
  );
  // The title here differs from the saved one, so it wins. The other tab's title would be taken
  // only if this tab had left it alone.
  expect(joined).toMatchObject({ title: 'Herons' });
  expect(joined?.nodes[1]).toMatchObject({ x: 1, prompt: 'A heron' });
});

test('a result joins the settings that another tab has changed, and its own copy there', () => {
  const settings = patch('a', { aspectRatio: '1:1', carouselIndex: 0 });
  expect(join(canvas, [settings], [arrived(1)])?.nodes[0]).toMatchObject({
    aspectRatio: '1:1',
    resultUrl: '/library/fox.png?t=1',
  });
  // The addresses differ only after the question mark, so they count as the same picture.
  // `owl.png` below is another file, and then neither result may replace the other.
  const measured = patch('a', { resultUrl: '/library/fox.png?t=2', resultAspectRatio: '1/1' });
  expect(join(canvas, [arrived(1)], [measured])).toBeDefined();
  expect(
    join(canvas, [arrived(1)], [patch('a', { resultUrl: '/library/owl.png' })]),
  ).toBeUndefined();
});

test('a picture that arrives here gives its shape to a clip whose length is changed in another tab', () => {
  // These tabs are real canvases with `returnChoices` at work, since the clip's shape follows from
  // the picture and isn't set by any change here.
  const openTab = (document: CanvasDocument) =>
    createCanvas(document, (nodes, before) => returnChoices(nodes, getActiveModelIds, before));
  const clip = makeNode('clip', 'Video', { ...startWithModel('Video'), parentIds: ['a'] });
  const saved = applyChanges(canvas, [{ kind: 'add', nodes: [clip] }]);
  const tabs = [openTab(saved), openTab(asStored(saved))] as const;
  tabs[0].changeWithoutUndo([arrived(1), patch('a', { resultAspectRatio: '9/16' })]);
  tabs[1].edit(patch('clip', { videoDuration: 4 }));
  // Each tab is once the one that joins. `adopt` changes the first canvas, so in the second round
  // the other tab meets a project that already contains the join.
  for (const [mine, theirs] of [tabs, tabs.toReversed()]) {
    const joined = joinChanges(saved, mine!.getDocument(), asStored(theirs!.getDocument()));
    mine!.adopt(joined!, { workflowId: 'film', revision: 2 });
    expect(mine!.getNode('clip')).toMatchObject({ aspectRatio: '9:16', videoDuration: 4 });
  }
});

test('groups of two tabs come together, and nothing refers to a deleted node', () => {
  const grouped = join(canvas, [group('mine', ['a', 'b'])], [group('theirs', ['c', 'd'])]);
  expect(grouped?.groups).toMatchObject([{ nodeIds: ['a', 'b'] }, { nodeIds: ['c', 'd'] }]);

  // Each tab deletes another member of the group, so `a` and `d` remain. Node `e` was connected
  // here to `c`, which is deleted there, so it must lose that parent.
  const before = applyChanges(canvas, [group('all', ['a', 'b', 'c', 'd'])]);
  const left = join(
    before,
    [{ kind: 'remove', ids: ['b'] }, patch('e', { parentIds: ['c'] })],
    [{ kind: 'remove', ids: ['c'] }],
  );
  expect(left?.groups).toMatchObject([{ nodeIds: ['a', 'd'] }]);
  expect(left?.nodes).toMatchObject([{ id: 'a' }, { id: 'd' }, { id: 'e', parentIds: [] }]);
});

test('whatever two tabs do, a join loses no word and no result of either', () => {
  // The fixed seed makes a failing run repeatable.
  const { chance, pick } = createRandom(1);
  let joins = 0;
  let count = 0;
  const act = ({ nodes }: CanvasDocument): CanvasChange => {
    // The count goes into each prompt, address and new id and is never reset, so no two edits are
    // alike and a lost one can't be hidden by an equal one.
    count += 1;
    const { id, parentIds } = pick(nodes)!;
    const other = pick(nodes)!.id;
    // A parent must have a smaller id than its child, so no connections can form a circle, not
    // even across tabs; otherwise the node is moved. Removing needs more than two nodes, so at
    // least two are left to pick from, and an empty list of ids changes nothing.
    return pick<CanvasChange>([
      patch(id, { prompt: `Words ${count}` }),
      patch(id, { resultUrl: `/library/${count}.png`, generationSettledAt: count }),
      patch(id, other < id ? { parentIds: [...new Set([...parentIds, other])] } : { x: count }),
      { kind: 'add', nodes: [makeNode(`new${count}`, 'Image', { prompt: `New ${count}` })] },
      { kind: 'remove', ids: chance(0.5) && nodes.length > 2 ? [id] : [] },
      group(`group${count}`, [...new Set([id, other])]),
    ])!;
  };
  // Each of the three edits picks from the canvas that the one before has left, so it can also
  // touch nodes that were just added.
  const edit = (before: CanvasDocument) =>
    [1, 2, 3].reduce((changed) => applyChanges(changed, [act(changed)]), before);
  for (let round = 0; round < 500; round += 1) {
    const saved = edit(canvas);
    const tabs = [edit(saved), asStored(edit(asStored(saved)))] as const;
    const joined = joinChanges(saved, ...tabs);
    // Giving up is a valid answer to a real conflict. The count of joins at the end makes sure
    // that this doesn't happen nearly every time.
    if (!joined) continue;
    joins += 1;
    // Reading a project corrects groups and codes that don't fit together.
    expect(joined).toEqual(readDocument(writeProject(joined)));
    const nodeIn = ({ nodes }: CanvasDocument, id: string) => nodes.find((node) => node.id === id);
    for (const { id, prompt, resultUrl } of tabs.flatMap(({ nodes }) => nodes)) {
      // Only values that a tab has changed since the save are checked, because an unchanged one
      // may rightly be replaced by the other tab's. A node that is new has no earlier state, so
      // its prompt is compared with an empty one.
      const [before, after] = [nodeIn(saved, id), nodeIn(joined, id)];
      if (prompt !== (before?.prompt ?? '')) expect(after?.prompt).toBe(prompt);
      if (resultUrl !== before?.resultUrl) expect(after?.resultUrl).toBe(resultUrl);
    }
    const ids = new Set(joined.nodes.map(({ id }) => id));
    expect(joined.nodes.flatMap(({ parentIds }) => parentIds).every((id) => ids.has(id))).toBe(
      true,
    );
    // Both tabs can give the same code to different new nodes, so as many codes as nodes means
    // that the join has told them apart.
    expect(new Set(joined.nodes.map(({ calloutCode }) => calloutCode)).size).toBe(ids.size);
  }
  expect(joins).toBeGreaterThan(100);
});
