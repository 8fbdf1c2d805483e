import { getRequestedAspectRatio } from '../../../shared/models/aspect-ratio.ts';
import { findCatalogModel, getNodeModelId } from '../../../shared/models/model-settings.ts';
import type { NodeFeed } from '../../../shared/models/node-feed.ts';
import { repairNode } from '../../../shared/models/repair-node.ts';
import {
  isNodeAtWork,
  isUploadedMediaNode,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { rememberNodeModelSettings } from '../../models/model-settings.ts';
import { tellOfReplacement } from '../../models/replaced-models.ts';
import { parentsOf } from '../inputs/connections.ts';
import { getVideoSetup } from '../inputs/video-setup.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { getNodeDisplayUrl, getResultAspectRatio } from '../results/shown-picture.ts';
import { showsVideoFrame } from '../results/video-moment.ts';
import type { Canvas } from '../store.ts';

export function getNodeFeed(node: WorkflowNode, nodes: NodeIndex): NodeFeed {
  const setup = getVideoSetup(node, nodes);
  const ratios = setup.inputs.map(({ id, sourceId = id }) => {
    const input = nodes.get(sourceId);
    return input && (getResultAspectRatio(input) ?? getRequestedAspectRatio(input));
  });
  return {
    ...setup,
    ratio: ratios.find(Boolean),
    isIncomplete: parentsOf(node, nodes).some(
      (parent) => parent.type !== 'Text' && !getNodeDisplayUrl(parent),
    ),
  };
}

/**
 * The corrections that the node's settings need. Running generations keep their settings, and freeze
 * frames use no model.
 */
function findRepair(node: WorkflowNode, nodes: NodeIndex, activeModelIds: ReadonlySet<string>) {
  const stays = node.status === 'loading' || showsVideoFrame(node);
  return stays ? undefined : repairNode(node, getNodeFeed(node, nodes), activeModelIds);
}

/** The node with the settings that it will be generated with. */
export const withRepairedSettings = (...given: Parameters<typeof findRepair>): WorkflowNode => ({
  ...given[0],
  ...findRepair(...given),
});

/**
 * Corrects settings that the nodes can't be generated with, and notes each replaced model for a message.
 */
export function mendNodes(
  canvas: Canvas,
  ids: readonly string[],
  activeModelIds: ReadonlySet<string>,
) {
  const nodes = indexNodes(canvas.getState().nodes);
  const repairs = ids.flatMap((id) => {
    const node = nodes.get(id);
    const patch = node && findRepair(node, nodes, activeModelIds);
    return node && patch ? { node, patch } : [];
  });
  if (repairs.length === 0) return;
  const patches = repairs.map(({ node, patch }) => ({ id: node.id, ...patch }));
  canvas.mend({ kind: 'patch-each', patches });

  for (const { node, patch } of repairs) {
    const mended = { ...node, ...patch };
    const before = findCatalogModel(getNodeModelId(node));
    const now = findCatalogModel(getNodeModelId(mended));
    if (!now || now === before) continue;
    rememberNodeModelSettings(mended);
    const isChosen = getNodeModelId(node) !== '';
    if (isChosen) tellOfReplacement(node.id, { before, now });
  }
}

const unfinished = new WeakSet<WorkflowNode>();

/**
 * Leaves these nodes uncorrected until somebody else changes or generates them: an agent often chooses a
 * model first and connects its inputs in the next call.
 */
export function leaveUnfinished(nodes: readonly WorkflowNode[]) {
  for (const node of nodes) unfinished.add(node);
}

/**
 * Corrects only nodes that are neither queued nor running: a queued node must stay as it was planned,
 * and is corrected when it starts.
 */
export function mendNodesAtRest(
  canvas: Canvas,
  ids: readonly string[],
  active: ReadonlySet<string>,
) {
  const isAtRest = (id: string) => {
    const node = canvas.getNode(id);
    if (!node || unfinished.has(node)) return false;
    return !isNodeAtWork(node) && !isUploadedMediaNode(node);
  };
  mendNodes(canvas, ids.filter(isAtRest), active);
}
