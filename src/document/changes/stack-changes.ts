import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { CanvasChange, CanvasDocument } from '../document.ts';
import {
  allocateDuplicateCode,
  allocateIndependentCode,
  parseCalloutCode,
} from '../inputs/callouts.ts';
import { createNodeId } from '../node-id.ts';
import { indexNodes } from '../node-index.ts';
import {
  combineImagesIntoStack,
  expandImageStackNode,
  getImageStackItems,
  replaceWithStack,
  shownStackPosition,
  splitImageStack,
  syncImageStackConnections,
} from '../stacks/image-stacks.ts';

interface StackChange {
  changes: CanvasChange[];
  /** The ids of the nodes that replace the old ones. */
  nodeIds: string[];
}

export function combineNodes(
  nodeIds: readonly string[],
  nodes: readonly WorkflowNode[],
): StackChange | undefined {
  const stack = combineImagesIntoStack(
    nodes.filter(({ id }) => nodeIds.includes(id)),
    nodes,
  );
  return (
    stack && {
      changes: [{ kind: 'replace', nodes: replaceWithStack(nodes, stack) }],
      nodeIds: [stack.id],
    }
  );
}

export function splitNode(id: string, document: CanvasDocument): StackChange | undefined {
  const { nodes } = document;
  const node = indexNodes(nodes).get(id);
  if (!node) return undefined;
  const stack = withOwnIdentities(node, nodes);
  const parts = splitImageStack(stack, codesForParts(stack, document));
  if (parts.length === 0) return undefined;
  const nodeIds = parts.map((part) => part.id);
  return {
    changes: [
      { kind: 'replace', nodes: expandImageStackNode(nodes, stack, parts) },
      { kind: 'arrange', ids: nodeIds, alignment: 'grid' },
    ],
    nodeIds,
  };
}

/**
 * The stack with the connections of each of its pictures. Their ids and callout codes must not belong to
 * other nodes of the canvas.
 */
function withOwnIdentities(stack: WorkflowNode, nodes: readonly WorkflowNode[]): WorkflowNode {
  const others = nodes.filter(({ id }) => id !== stack.id);
  const ids = new Set(others.map(({ id }) => id));
  const codes = new Set(others.map(({ calloutCode }) => calloutCode));
  const connections = syncImageStackConnections(nodes, stack)?.map((item) => ({
    ...item,
    nodeId: ids.has(item.nodeId) ? createNodeId() : item.nodeId,
    calloutCode: codes.has(item.calloutCode) ? undefined : item.calloutCode,
  }));
  return connections ? { ...stack, imageArrayConnections: connections } : stack;
}

/**
 * The callout codes for the nodes of a split stack. Each keeps its old code; one that never had any gets
 * a code derived from the stack's.
 */
function codesForParts(stack: WorkflowNode, { callouts }: CanvasDocument) {
  const connections = stack.imageArrayConnections ?? [];
  const shown = shownStackPosition(stack);
  let state = callouts;
  const allocate = (allocated: ReturnType<typeof allocateIndependentCode>) => {
    state = allocated.state;
    return allocated.code;
  };
  const own = parseCalloutCode(stack.calloutCode)
    ? (stack.calloutCode as string)
    : allocate(allocateIndependentCode(state));
  return getImageStackItems(stack).map((_item, position) => {
    const isOwn = connections.length === 0 && position === shown;
    return (
      connections[position]?.calloutCode ??
      (isOwn ? own : allocate(allocateDuplicateCode(state, own)))
    );
  });
}
