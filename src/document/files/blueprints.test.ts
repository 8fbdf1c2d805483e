/*
 * Takes one group through its whole life as a blueprint: it is described, turned into JSON, read
 * back, placed at two points and added to an empty canvas. The expectations cover both ends, the
 * stored description and the canvas.
 */
import { expect, test } from 'vitest';
import type { BlueprintDocument } from '../../../shared/library-documents.ts';
import type { NodePatch, NodeType, WorkflowGroup } from '../../../shared/workflow-node.ts';
import { applyChanges, EMPTY_DOCUMENT } from '../document.ts';
import { createBlankNode } from '../node-factory.ts';
import { describeBlueprint, placeBlueprint, readBlueprint } from './blueprints.ts';

/**
 * All nodes share the code 7. Adding gives codes only to nodes without one, so the codes 1 to 4 at
 * the end also show that the 7 was dropped on the way.
 */
const node = (id: string, type: NodeType, x: number, fields: NodePatch = {}) => ({
  ...createBlankNode(type, x, 100),
  id,
  calloutCode: '7',
  groupId: 'g',
  ...fields,
});
const nodes = [
  node('outside', 'Image', 0, { groupId: undefined, resultUrl: '/library/images/o.png' }),
  node('text', 'Text', 500),
  node('image', 'Image', 1000, {
    parentIds: ['outside', 'text'],
    status: 'success',
    resultUrl: '/library/images/i.png',
  }),
];
/**
 * The list of ids is empty on purpose: membership must come from each node's `groupId`.
 */
const group: WorkflowGroup = { id: 'g', nodeIds: [], label: 'Shot', alignment: 'row' };

test('a group is kept without what it hangs on, and placed twice as two groups of their own', () => {
  // The leftmost member is at 500, so 500 and 1000 become 0 and 500. The link to `outside` is cut.
  const described = describeBlueprint(group, nodes);
  expect(described).toMatchObject({
    name: 'Shot',
    coverUrl: '/library/images/i.png',
    nodes: [
      { x: 0, y: 0 },
      { x: 500, parentIds: ['text'] },
    ],
    groups: [{ nodeIds: ['text', 'image'] }],
  });
  const stored = JSON.parse(JSON.stringify({ ...described, id: 'b' })) as BlueprintDocument;
  const blueprint = readBlueprint(stored);
  const placed = [0, 900].map((x) => placeBlueprint(blueprint, { x, y: 0 }));
  const canvas = applyChanges(
    EMPTY_DOCUMENT,
    placed.map((added) => ({ kind: 'add', ...added })),
  );
  expect(new Set(canvas.nodes.map(({ id }) => id)).size).toBe(4);
  expect(canvas.nodes.map(({ calloutCode }) => calloutCode)).toEqual(['1', '2', '3', '4']);
  expect(canvas.groups).toMatchObject([
    { label: 'Shot', blueprintId: 'b', nodeIds: placed[0]!.nodes.map(({ id }) => id) },
    { nodeIds: placed[1]!.nodes.map(({ id }) => id) },
  ]);
  // Each picture hangs on the text of its own placement, not on that of the other one.
  for (const { nodes } of placed) expect(nodes[1]!.parentIds).toEqual([nodes[0]!.id]);
});
