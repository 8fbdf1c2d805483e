/*
 * Checks the library's recipes from both sides: the nodes they create and the preview they draw. A
 * table fixes titles, types, connections and settings for each id, and a second test runs over
 * every entry to check its geometry. The rest cover the remembered model, room for results, badly
 * ordered parents and the exact preview boxes. Model memory outlives a single test, so the one
 * that changes it also resets it.
 */
import { expect, test } from 'vitest';
import { getNodeHeight, getNodeWidth } from '../../document/places/node-size.ts';
import { rememberLastModelForType, resetSessionModelMemory } from '../../models/model-memory.ts';
import { NODE_LIBRARY_ENTRIES, type NodeLibraryEntry } from './entries.ts';
import { layOutPreview } from './preview-layout.ts';
import { instantiateNodeLibraryRecipe } from './recipe-nodes.ts';

/** Creates the recipe's nodes with their index as id. */
function place(entry: NodeLibraryEntry, point = { x: 0, y: 0 }) {
  // The count starts again with each call, and ids are created in node order. That is why the
  // table can write parents as '0' and '1'.
  let next = 0;
  return instantiateNodeLibraryRecipe(entry, point, () => String(next++));
}

const standard = { videoMode: 'standard' };
/**
 * Written out again instead of imported, so a changed model id in the recipe shows up as a failure
 * here.
 */
const motionControl = 'kie-kling-3.0-motion-control';

// Each row holds an entry's id and its nodes in order, as title, type, parent ids and, where they
// matter, further fields. A new entry needs its own row, because this table is not derived from
// the library.
test.each([
  ['image-node', [['Image', 'Image', []]]],
  ['video-node', [['Video', 'Video', [], standard]]],
  ['audio-node', [['Audio', 'Audio', [], { model: 'Banana Pro', aspectRatio: 'Auto' }]]],
  ['link-node', [['Link', 'Link', [], { model: 'Link', linkPreviewStatus: 'idle' }]]],
  [
    'image-edit',
    [
      ['Source Image', 'Image', []],
      ['Image Edit', 'Image', ['0']],
    ],
  ],
  [
    'multi-image-edit',
    [
      ['Image A', 'Image', []],
      ['Image B', 'Image', []],
      ['Image Remix', 'Image', ['0', '1']],
    ],
  ],
  [
    'image-to-video',
    [
      ['Start Frame', 'Image', []],
      ['Image to Video', 'Video', ['0'], standard],
    ],
  ],
  [
    'first-last-frame-video',
    [
      ['First Frame', 'Image', []],
      ['Last Frame', 'Image', []],
      [
        'Frame to Frame',
        'Video',
        ['0', '1'],
        {
          videoMode: 'frame-to-frame',
          frameInputs: [
            { nodeId: '0', order: 'start' },
            { nodeId: '1', order: 'end' },
          ],
        },
      ],
    ],
  ],
  [
    'reference-images-to-video',
    [
      ['Reference A', 'Image', []],
      ['Reference B', 'Image', []],
      ['Reference C', 'Image', []],
      ['Reference Video', 'Video', ['0', '1', '2'], { videoMode: 'reference' }],
    ],
  ],
  [
    'motion-control',
    [
      ['Character Image', 'Image', []],
      ['Motion Video', 'Video', [], standard],
      [
        'Motion Control',
        'Video',
        ['0', '1'],
        { videoMode: 'reference', model: motionControl, videoModel: motionControl },
      ],
    ],
  ],
  [
    'video-extend',
    [
      ['Source Video', 'Video', [], standard],
      ['Extended Video', 'Video', ['0'], standard],
    ],
  ],
  [
    'video-edit',
    [
      ['Source Video', 'Video', [], standard],
      ['Video Edit', 'Video', ['0'], { videoMode: 'video-edit' }],
    ],
  ],
  [
    'audio-trim',
    [
      ['Source Audio', 'Audio', []],
      ['Audio Trim', 'Audio Trim', ['0']],
    ],
  ],
  [
    'video-trim',
    [
      ['Source Video', 'Video', [], standard],
      ['Video Trim', 'Video Trim', ['0'], { aspectRatio: 'Auto', resolution: 'Auto' }],
    ],
  ],
  ['text-node', [['Text', 'Text', [], { model: 'Banana Pro', resolution: 'Auto' }]]],
] as const)('%s gives its nodes, connected and set up', (id, expected) => {
  const entry = NODE_LIBRARY_ENTRIES.find((each) => each.id === id) as NodeLibraryEntry;
  const nodes = place(entry);
  expect(nodes).toHaveLength(expected.length);
  for (const [index, [title, type, parentIds, settings = {}]] of expected.entries()) {
    // Fields that are not listed are ignored, but arrays such as parentIds have to match in full.
    expect(nodes[index]).toMatchObject({ title, type, parentIds, status: 'idle', ...settings });
    // Samples are not copied to the canvas.
    expect(nodes[index]).not.toHaveProperty('previewUrl');
  }
  // The match above would overlook frame inputs on a node that should have none, so they are
  // counted across the recipe.
  expect(nodes.filter(({ frameInputs }) => frameInputs)).toHaveLength(
    id === 'first-last-frame-video' ? 1 : 0,
  );
});

test.each(NODE_LIBRARY_ENTRIES)(
  '$id lies around the point, each input left of its node',
  (entry) => {
    // A point away from the origin, with unlike coordinates, reveals a layout that ignores the
    // point or swaps its axes.
    const nodes = place(entry, { x: 1000, y: -500 });
    const boxes = nodes.map((node) => {
      // Measures with the first parent, just as the layout does, or the boxes would not agree with
      // it.
      const parent = nodes.find(({ id }) => id === node.parentIds[0]);
      const [width, height] = [getNodeWidth(node, parent), getNodeHeight(node, parent)];
      return { left: node.x, right: node.x + width, top: node.y, bottom: node.y + height };
    });
    // The middle of the rectangle around all the boxes, on one axis.
    const middle = (from: 'left' | 'top', to: 'right' | 'bottom') =>
      (Math.min(...boxes.map((box) => box[from])) + Math.max(...boxes.map((box) => box[to]))) / 2;
    expect(middle('left', 'right')).toBeCloseTo(1000);
    expect(middle('top', 'bottom')).toBeCloseTo(-500);
    for (const [index, { parentIndexes = [] }] of entry.nodes.entries()) {
      for (const parent of parentIndexes) {
        // 96 is the gap between columns. The distance can be larger, since a node narrower than
        // its column is centred in it.
        expect(boxes[index]!.left - boxes[parent]!.right).toBeGreaterThanOrEqual(96);
      }
    }
  },
);

test('a recipe remembers the usual model while that lacks its key, unless it names its own', () => {
  // Makes this the usual Video model, although its key is lacking in the test.
  rememberLastModelForType('Video', 'kie-kling-3.0');
  const clipOf = (wanted: string) =>
    place(NODE_LIBRARY_ENTRIES.find(({ id }) => id === wanted)!).at(-1);
  // The node gets a model that can stand in for now, while choice keeps the one that was wanted.
  expect(clipOf('video-node')).toMatchObject({
    videoModel: 'morlavex-gemini-omni',
    choice: { modelId: 'kie-kling-3.0' },
  });
  // This recipe names its videoModel, so its node starts blank and carries no remembered choice.
  expect(clipOf('motion-control')?.choice?.modelId).toBeUndefined();
  resetSessionModelMemory();
});

test('pictures that are made of a recipe leave the next card uncovered', () => {
  const entry = NODE_LIBRARY_ENTRIES.find(({ id }) => id === 'first-last-frame-video')!;
  const [first, last] = place(entry);
  // Measures the first card again as if its picture had arrived, since the layout saw it without a
  // result.
  const height = getNodeHeight({ ...first!, status: 'success', resultUrl: '/a.png' });
  // More than 24 of the gap must remain after the card has grown.
  expect(first!.y + height).toBeLessThan(last!.y - 24);
});

test('a recipe that names a parent at or after its child is refused', () => {
  const [first] = NODE_LIBRARY_ENTRIES as [NodeLibraryEntry];
  // The only node names itself as its parent, the smallest case that breaks the order.
  const entry = {
    ...first,
    id: 'odd',
    nodes: [{ ...first.nodes[0], parentIndexes: [0] }] as const,
  };
  expect(() => place(entry)).toThrow(
    'Node Library recipe odd must declare parents before children',
  );
  // The preview is more lenient: index 7 has no box, so the line is left out and nothing is
  // thrown.
  expect(layOutPreview({ nodes: [{ ...first.nodes[0], parentIndexes: [7] }] }).edges).toEqual([]);
});

test('a preview keeps three inputs apart and leads all of them to the result', () => {
  const entry = NODE_LIBRARY_ENTRIES.find(({ id }) => id === 'reference-images-to-video');
  const { boxes, edges } = layOutPreview(entry as NodeLibraryEntry);
  // Three inputs of 46 with gaps of 9 take 156, so they start at (204 - 156) / 2 = 24 and follow
  // in steps of 55. The result lies at 12 + (284 - 24 - 112) = 160 across and (204 - 72) / 2 = 66
  // down.
  expect(boxes).toEqual([
    { x: 12, y: 24, width: 92, height: 46 },
    { x: 12, y: 79, width: 92, height: 46 },
    { x: 12, y: 134, width: 92, height: 46 },
    { x: 160, y: 66, width: 112, height: 72 },
  ]);
  expect(edges.map(({ id }) => id)).toEqual(['0-3', '1-3', '2-3']);
});
