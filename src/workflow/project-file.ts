import { fieldsOf } from '../../shared/fields.ts';
import { NodeType } from '../../shared/workflow-node.ts';
import type { CanvasDocument } from '../document/document.ts';

const nodeTypes = new Set<unknown>(Object.values(NodeType));

/** Nodes with types from newer versions. They can't be shown, but must not be lost. */
export const nodesOfNewerVersion = ({ nodes }: Record<string, unknown>) =>
  Array.isArray(nodes)
    ? nodes.filter(
        (node) => node && typeof node === 'object' && !nodeTypes.has(fieldsOf(node).type),
      )
    : [];

/** Fields that were cleared are `null` in a file. One that is missing there would keep its old value. */
export const withCleared = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [name, value ?? null]),
  ) as Fields;

/** The canvas in the form in which it is saved. */
export const writeProject = ({ callouts, ...document }: CanvasDocument) => ({
  ...withCleared(document),
  ...callouts,
});
