import { fieldsOf } from '../../shared/fields.ts';
import { NodeType } from '../../shared/workflow-node.ts';
import type { CanvasDocument } from '../document/document.ts';

const nodeTypes = new Set<unknown>(Object.values(NodeType));

/** Nodes of kinds that only a newer version knows: they can't be shown, but must not be lost. */
export const nodesOfNewerVersion = ({ nodes }: Record<string, unknown>) =>
  Array.isArray(nodes)
    ? nodes.filter(
        (node) => node && typeof node === 'object' && !nodeTypes.has(fieldsOf(node).type),
      )
    : [];

/** The canvas as a save takes it. */
export const writeProject = ({ callouts, ...document }: CanvasDocument) => ({
  ...document,
  ...callouts,
});
