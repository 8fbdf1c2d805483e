import { duplicateNode } from '../model/duplicate.ts';
import { canvas } from '../store.ts';
import type { CanvasAction } from './action.ts';

function copyNodes(nodeIds: readonly string[], withResults: boolean) {
  const originals = canvas.getState().nodes.filter(({ id }) => nodeIds.includes(id));
  if (originals.length === 0) return;
  const copies = originals.map((node) => duplicateNode(node, { withResults }));
  canvas.edit({ kind: 'add-copies', nodes: copies });
  canvas.select(copies.map(({ id }) => id));
}

export const duplicate: CanvasAction = {
  id: 'duplicate',
  label: 'Duplicate',
  shortcuts: ['Mod+D'],
  run: ({ nodeIds }) => copyNodes(nodeIds, false),
};

/** The copy shows what the original shows. */
export const duplicateWithResults: CanvasAction = {
  id: 'duplicate-node',
  label: 'Duplicate Node',
  shortcuts: ['Mod+Shift+D'],
  run: ({ nodeIds }) => copyNodes(nodeIds, true),
};
