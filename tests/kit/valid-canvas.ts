/*
 * Checks a canvas from both sides: each node's links must lead to other existing nodes and to an
 * existing group, and each group's list must match the nodes that name it.
 */
import { expect } from 'vitest';
import type { CanvasDocument } from '../../src/document/document.ts';
import { wouldCreateCycle } from '../../src/document/inputs/connections.ts';
import { indexNodes } from '../../src/document/node-index.ts';

/** Checks the rules that every canvas must fulfil, such as unique ids and no circles. */
export function expectValidCanvas({ nodes, groups }: Pick<CanvasDocument, 'nodes' | 'groups'>) {
  const living = new Set(nodes.map(({ id }) => id));
  expect(living.size, 'ids are unique').toBe(nodes.length);
  const codes = nodes.map(({ calloutCode }) => calloutCode);
  expect(new Set(codes).size, `codes are unique: ${codes}`).toBe(codes.length);
  const index = indexNodes(nodes);
  for (const { id, parentIds, frameInputs = [], groupId } of nodes) {
    // An input fails here if its node is gone or is the node itself.
    const named = [...parentIds, ...frameInputs.map(({ nodeId }) => nodeId)];
    expect(
      named.filter((other) => !living.has(other) || other === id),
      `inputs of ${id}`,
    ).toEqual([]);
    // Takes a link that already exists and asks whether adding it would close a circle.
    const feedsItself = parentIds.some((parent) => wouldCreateCycle(parent, id, index));
    expect(feedsItself, `${id} feeds itself`).toBe(false);
    expect(new Set(parentIds).size, `inputs of ${id} are distinct`).toBe(parentIds.length);
    if (groupId) expect(groups.map((group) => group.id)).toContain(groupId);
  }
  for (const { id, nodeIds } of groups) {
    const members = nodes.filter(({ groupId }) => groupId === id);
    expect(members.length, 'groups have members').toBeGreaterThan(1);
    // Order doesn't matter: `['b', 'a']` matches the nodes a and b. An id listed twice fails,
    // because the lengths then differ.
    expect([...nodeIds].sort(), 'and know them').toEqual(members.map((node) => node.id).sort());
  }
}
