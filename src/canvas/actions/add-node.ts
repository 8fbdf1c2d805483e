import { getRequestedAspectRatio } from '../../../shared/models/aspect-ratio.ts';
import { feedFrom } from '../../../shared/models/node-feed.ts';
import { repairNode } from '../../../shared/models/repair-node.ts';
import type { NodePatch, NodeType, WorkflowNode } from '../../../shared/workflow-node.ts';
import { report } from '../../analytics/report.ts';
import { connectNodes } from '../../document/changes/connecting.ts';
import { withRepairedSettings } from '../../document/changes/find-repair.ts';
import type { CanvasChange } from '../../document/document.ts';
import { getNodeFeed } from '../../document/inputs/node-feed.ts';
import { createConnectedNode, createNodeAt } from '../../document/node-factory.ts';
import { indexNodes } from '../../document/node-index.ts';
import { placeAfter, placeAtPoint } from '../../document/places/place-nodes.ts';
import { toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { forgetUsualModel } from '../../models/start-model.ts';
import { lastCardId } from '../focus/last-card.ts';
import { requestPromptFocus } from '../focus/prompt-cursor.ts';
import { middleOfView } from '../surface/surface-element.ts';
import { revealNewNodes } from '../view/focus.ts';
import { inFreeSight, placeNewNode, whatIsSeen } from '../view/put-on-canvas.ts';
import type { ActionContext, CanvasAction } from './action.ts';

/**
 * Adds a node at the pointer, or else beside the card that last had the focus. Called from a connector,
 * it also connects the new node.
 */
export const addNode = (
  type: NodeType,
  { name = type, fields = {} }: { name?: string; fields?: NodePatch } = {},
): CanvasAction => ({
  id: `add-${name.toLowerCase().replace(' ', '-')}`,
  label: name,
  isAvailable(context) {
    const plan = planNode(type, fields, context);
    // Of several source nodes, one that can be connected is enough to offer the entry.
    return context.side
      ? context.nodeIds.some((id) => plan?.connect([id]).length)
      : plan !== undefined;
  },
  run(context) {
    const plan = planNode(type, fields, context);
    const connections = plan?.connect(context.nodeIds) ?? [];
    if (!plan || (context.side && connections.length === 0)) return;
    const { node } = plan;
    canvas.edit([{ kind: 'add', nodes: [node] }, ...connections]);
    canvas.select([node.id]);
    requestPromptFocus(node.id);
    // With its source, a trimmed clip is larger.
    revealNewNodes([canvas.getNode(node.id) ?? node], canvas.getNodes(context.nodeIds));
    report((analytics) => analytics.trackNodeCreated({ node_type: type }, { surface: 'desktop' }));
  },
});

interface PlannedNode {
  node: WorkflowNode;
  /** The changes that connect the new node to these nodes, as far as the connection rules allow. */
  connect(nodeIds: readonly string[]): CanvasChange[];
}

function planNode(
  type: NodeType,
  fields: NodePatch,
  { nodeIds, side, point }: ActionContext,
): PlannedNode | undefined {
  const { nodes, viewport } = canvas.getState();
  if (!side) {
    const given = { ...createNodeAt(type, point ?? middleOfView(), viewport), ...fields };
    const before = canvas.getNode(lastCardId() ?? '');
    const placeByItself = () =>
      before ? placeAfter([given], nodes, before, whatIsSeen()) : inFreeSight([given]);
    const [node = given] = point
      ? placeAtPoint([given], nodes, toCanvas(point, viewport))
      : placeByItself();
    return { node, connect: () => [] };
  }
  const source = canvas.getNode(nodeIds[0] ?? '');
  if (!source) return undefined;
  const created = createConnectedNode(type, source, { side, dropPoint: point }, viewport).node;
  // While it is placed it has its source, which gives a trimmed clip its shape.
  const given = { ...(side === 'right' ? withModelFor(nodeIds, created) : created), ...fields };
  const { x, y } = placeNewNode(inShapeOfResult(given), source, { point, side });
  const node = { ...given, x, y, parentIds: [] };
  const all = [...nodes, node];
  return {
    node,
    connect: (ids) =>
      side === 'right' ? connectNodes(ids, node.id, all) : connectNodes([node.id], source.id, all),
  };
}

/** The node in the shape that it takes from its source, which decides how much room its result needs. */
function inShapeOfResult(node: WorkflowNode) {
  const index = indexNodes([...canvas.getState().nodes, node]);
  const shaped = withRepairedSettings(node, index, getActiveModelIds());
  const { ratio } = getNodeFeed(shaped, index);
  // Many models keep the shape of a picture by themselves, so none is asked for.
  return ratio && !getRequestedAspectRatio(shaped)
    ? { ...shaped, aspectRatio: `${ratio}:1` }
    : shaped;
}

/** A new node with a model that takes what these nodes give it: most take no sound, and not all an end frame. */
function withModelFor(sourceIds: readonly string[], node: WorkflowNode) {
  const types = sourceIds.flatMap((id) => canvas.getNode(id)?.type ?? []);
  const feed = feedFrom(types.filter((type) => type !== 'Text'));
  return forgetUsualModel({ ...node, ...repairNode(node, feed, getActiveModelIds()) });
}
