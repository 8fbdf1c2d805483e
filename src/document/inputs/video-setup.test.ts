/*
 * Checks how the connected inputs of a clip decide its mode, the switches that its card offers and
 * the labels that its inputs get. Patches are fed back into a newly built clip, so the tests prove
 * that a switch leads to the promised mode, and not just that it has the right label.
 */
import { expect, test } from 'vitest';
import type { NodePatch, NodeType, WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../node-index.ts';
import { getShownInputs, getVideoSetup, getVideoSwitches, swapShownInputs } from './video-setup.ts';

/**
 * The parents get the ids a, b, c and so on, by position. The fields are spread last, so a patch
 * with its own parentIds replaces the default order.
 */
function connect(types: readonly NodeType[], fields: Partial<WorkflowNode> = {}) {
  const parents = types.map((type, i) =>
    makeNode('abcdefghij'[i] ?? '', type, { resultUrl: `/${i}`, lastFrame: `/${i}.png` }),
  );
  const node = makeNode('clip', 'Video', { parentIds: parents.map(({ id }) => id), ...fields });
  return { node, setup: getVideoSetup(node, indexNodes([...parents, node])) };
}

test.each<{
  types: NodeType[];
  fields?: Partial<WorkflowNode>;
  mode: string;
  switches: string[];
  /**
   * The mode that the last offered switch leads to. It is left out where no switch is offered.
   */
  next?: string;
}>([
  { types: [], mode: 'text-to-video', switches: [] },
  {
    types: ['Image'],
    mode: 'image-to-video',
    switches: ['Switch to Reference'],
    next: 'reference',
  },
  {
    types: ['Image'],
    fields: { videoMode: 'reference' },
    mode: 'reference',
    switches: ['Switch to Start Frame'],
    next: 'image-to-video',
  },
  {
    types: ['Image'],
    fields: { videoMode: 'frame-to-frame' },
    mode: 'frame-to-frame',
    switches: ['Switch to Start Frame'],
    next: 'image-to-video',
  },
  {
    types: ['Image', 'Image'],
    mode: 'frame-to-frame',
    switches: ['Switch Places', 'Switch to References'],
    next: 'reference',
  },
  {
    types: ['Image', 'Image'],
    fields: { videoMode: 'reference' },
    mode: 'reference',
    switches: ['Switch to Frame to Frame'],
    next: 'frame-to-frame',
  },
  { types: ['Image', 'Image', 'Image'], mode: 'reference', switches: [] },
  { types: ['Image', 'Video'], mode: 'reference', switches: [] },
  { types: ['Video'], mode: 'extend', switches: ['Switch to Edit'], next: 'video-edit' },
  {
    types: ['Video'],
    fields: { videoMode: 'video-edit' },
    mode: 'video-edit',
    switches: ['Switch to Reference'],
    next: 'reference',
  },
  {
    types: ['Video'],
    fields: { videoMode: 'reference' },
    mode: 'reference',
    switches: ['Switch to Extend'],
    next: 'extend',
  },
])('$types as $mode: $switches', ({ types, fields, mode, switches, next }) => {
  const { node, setup } = connect(types, fields);
  expect(setup.mode).toBe(mode);
  const offered = getVideoSwitches(node, setup);
  expect(offered.map(({ label }) => label)).toEqual(switches);
  const patch = offered.at(-1)?.patch;
  // The patch goes on top of the fields of the row, as on a real node. For two frames this follows
  // "Switch to References", since "Switch Places" comes first.
  if (next) expect(connect(types, { ...fields, ...patch }).setup.mode).toBe(next);
});

const frames = (start: string, end: string) => [
  { nodeId: start, order: 'start' },
  { nodeId: end, order: 'end' },
];

test('start and end change places, by button and by drag, however often', () => {
  let { node, setup } = connect(['Image', 'Image']);
  // The second round starts from the patch of the first, so it must lead back to a as the start
  // and b as the end. The order within the list doesn't matter here, but the length check rules
  // out leftover frames.
  for (const frameInputs of [frames('b', 'a'), frames('a', 'b')]) {
    const patch = getVideoSwitches(node, setup)[0]?.patch;
    expect(patch?.frameInputs).toHaveLength(2);
    expect(patch?.frameInputs).toEqual(expect.arrayContaining(frameInputs));
    ({ node, setup } = connect(['Image', 'Image'], patch));
  }
  expect(swapShownInputs(node, setup, 'a', 'b')).toEqual({
    parentIds: ['b', 'a'],
    frameInputs: frames('b', 'a'),
  });
  // An id that isn't connected gives no patch at all, rather than one that changes half of the
  // order.
  expect(swapShownInputs(node, setup, 'a', 'gone')).toBeUndefined();
});

test('pictures that have changed places stay there as references, and as frames again', () => {
  let patch: NodePatch | undefined;
  // Patches pile up over the three clicks. The first exchanges parentIds as well as the frames,
  // which is why b is still first when only the order of the connections counts. The last click
  // builds its frames from that order.
  const shown = ['Switch Places', 'Switch to References', 'Switch to Frame to Frame'].map(
    (name) => {
      const { node, setup } = connect(['Image', 'Image'], patch);
      const chosen = getVideoSwitches(node, setup).find(({ label }) => label === name);
      patch = { ...patch, ...chosen?.patch };
      const next = connect(['Image', 'Image'], patch);
      return getShownInputs(next.node, next.setup).map(({ id, label }) => `${id} ${label}`);
    },
  );
  expect(shown).toEqual([
    ['b Start Frame', 'a End Frame'],
    ['b Image 1', 'a Image 2'],
    ['b Start Frame', 'a End Frame'],
  ]);
});

// Numbers run separately for each kind: the character d is the second image and e the second
// video. The sound c takes up an id but gets no label.
test.each<{ types: NodeType[]; fields?: Partial<WorkflowNode>; shown: string[] }>([
  { types: ['Image'], shown: ['a Start Frame'] },
  { types: ['Image', 'Image'], shown: ['a Start Frame', 'b End Frame'] },
  {
    types: ['Image', 'Image'],
    fields: {
      frameInputs: [
        { nodeId: 'a', order: 'end' },
        { nodeId: 'b', order: 'start' },
      ],
    },
    shown: ['b Start Frame', 'a End Frame'],
  },
  {
    types: ['Image', 'Video', 'Audio', 'Character', 'Video'],
    shown: ['a Image 1', 'b Video 1', 'd Image 2', 'e Video 2'],
  },
  { types: ['Video'], shown: ['a Source Video'] },
  { types: ['Video'], fields: { videoMode: 'video-edit' }, shown: ['a Edit Source'] },
])('$types are shown as $shown', ({ types, fields, shown }) => {
  const { node, setup } = connect(types, fields);
  expect(getShownInputs(node, setup).map(({ id, label }) => `${id} ${label}`)).toEqual(shown);
});
