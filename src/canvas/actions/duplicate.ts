/*
 * Duplicates nodes with or without their results, through one function behind both actions. Each
 * node is first copied alone, then the copies are linked among themselves and moved off places
 * that are taken. They are added in one edit before they are selected, and the view moves only if
 * they are out of sight.
 */
import { duplicateNode } from '../../document/changes/duplicate.ts';
import { replaceLinkedIds } from '../../document/files/pasted-nodes.ts';
import { moveOffSamePlace } from '../../document/places/place-nodes.ts';
import { canvas } from '../../document/store.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { isInSight, revealNodes } from '../view/focus.ts';
import type { CanvasAction } from './action.ts';

function copyNodes(nodeIds: readonly string[], withResults: boolean) {
  const wanted = new Set(nodeIds);
  // The copies follow the order of the canvas, not that of nodeIds. An id given twice yields one
  // copy, and an id without a node yields none.
  const originals = canvas.getState().nodes.filter(({ id }) => wanted.has(id));
  if (originals.length === 0) return;
  const alone = originals.map((node) => duplicateNode(node, { withResults }));
  // Both lists have the same length and order, so the index pairs each original with its copy. An
  // id that isn't in this map is an outside input and is kept.
  const copyOf = new Map(originals.map(({ id }, index) => [id, alone[index]!.id]));
  // Connections between the originals are repeated between the copies. Inputs from other nodes are
  // shared.
  const copies = alone.map((copy) => replaceLinkedIds(copy, (id) => copyOf.get(id) ?? id));
  const nodes = moveOffSamePlace(copies, canvas.getState().nodes);
  canvas.edit({ kind: 'add-copies', nodes });
  canvas.select(nodes.map(({ id }) => id));
  if (!isInSight(nodes)) revealNodes(nodes);
  speak('Duplicated');
}

export const duplicate: CanvasAction = {
  id: 'duplicate',
  label: 'Duplicate',
  shortcuts: ['Mod+D'],
  isAvailable: ({ nodeIds }) => nodeIds.length > 0,
  run: ({ nodeIds }) => copyNodes(nodeIds, false),
};

/** Copies nodes together with the results that they show. */
export const duplicateWithResults: CanvasAction = {
  id: 'duplicate-node',
  label: 'Duplicate Node',
  shortcuts: ['Mod+Shift+D'],
  isAvailable: ({ nodeIds }) => nodeIds.length > 0,
  run: ({ nodeIds }) => copyNodes(nodeIds, true),
};
