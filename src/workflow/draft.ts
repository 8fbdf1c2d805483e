import type { CanvasDraft } from '../../shared/draft.ts';
import type { CanvasDocument } from '../canvas/model/document.ts';
import { indexNodes } from '../canvas/model/node-index.ts';

/** What the draft file has to learn; nodes that kept their object are left out. */
export function draftOf(before: CanvasDocument, after: CanvasDocument): CanvasDraft {
  const known = indexNodes(before.nodes);
  const changed = after.nodes.filter((node) => known.get(node.id) !== node);
  const isReordered =
    before.nodes.length !== after.nodes.length ||
    after.nodes.some((node, index) => node.id !== before.nodes[index]?.id);
  return {
    ...(changed.length > 0 && { nodes: changed }),
    ...(isReordered && { order: after.nodes.map(({ id }) => id) }),
    ...(before.groups !== after.groups && { groups: after.groups }),
    ...(before.title !== after.title && { title: after.title }),
    ...(before.viewport !== after.viewport && { viewport: after.viewport }),
    ...(before.callouts !== after.callouts && { callouts: after.callouts }),
  };
}

export function applyDraft(document: CanvasDocument, draft: CanvasDraft): CanvasDocument {
  const { nodes = [], order, ...rest } = draft;
  const index = new Map([...document.nodes, ...nodes].map((node) => [node.id, node]));
  const ids = order ?? document.nodes.map(({ id }) => id);
  return { ...document, ...rest, nodes: ids.flatMap((id) => index.get(id) ?? []) };
}
