import { pickModelSettings } from '../../../shared/generation-settings.ts';
import { findCatalogModel, getNodeModelId } from '../../../shared/models/model-settings.ts';
import { repairNode } from '../../../shared/models/repair-node.ts';
import {
  isNodeAtWork,
  isUploadedMediaNode,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { rememberNodeModelSettings } from '../../models/model-settings.ts';
import { addCorrection } from '../../models/node-corrections.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { showsVideoFrame } from '../results/video-moment.ts';
import type { Canvas } from '../store.ts';
import { getNodeFeed } from './node-feed.ts';
import { completeNodeSettings } from './node-order.ts';

/**
 * The corrections that the node needs. Running generations keep their settings, freeze frames use no
 * model, and the queue gives a node no other model than it was planned with.
 */
function findRepair(node: WorkflowNode, nodes: NodeIndex, activeModelIds: ReadonlySet<string>) {
  if (node.status === 'loading' || showsVideoFrame(node)) return undefined;
  return node.status === 'queued'
    ? completeNodeSettings(node, nodes)
    : repairNode(node, getNodeFeed(node, nodes), activeModelIds);
}

/** The node as its panel shows it: with the model and the settings that Generate orders there. */
export const withRepairedSettings = (...given: Parameters<typeof findRepair>): WorkflowNode => ({
  ...given[0],
  ...findRepair(...given),
});

/**
 * Makes the node what its panel shows, and notes for a message there which model and which chosen
 * settings gave way. Only for a node whose panel is open: nobody else sees the message.
 */
export function mendNode(canvas: Canvas, id: string, activeModelIds: ReadonlySet<string>) {
  const nodes = indexNodes(canvas.getState().nodes);
  const node = nodes.get(id);
  if (!node || isNodeAtWork(node)) return;
  const patch = findRepair(node, nodes, activeModelIds);
  if (!patch) return;
  canvas.mend({ kind: 'patch', id, patch });

  const mended = { ...node, ...patch };
  const before = findCatalogModel(getNodeModelId(node));
  const now = findCatalogModel(getNodeModelId(mended));
  const settings = pickModelSettings(node);
  if (!now || now === before) return addCorrection(id, { settings });
  rememberNodeModelSettings(mended);
  const isChosen = !['', 'Upload'].includes(getNodeModelId(node));
  addCorrection(id, isChosen ? { model: { before, now }, settings } : {});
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
 * The same, without being asked: what agents are still working on and imported media stay as they are.
 */
export function mendNodeAtRest(canvas: Canvas, id: string, active: ReadonlySet<string>) {
  const node = canvas.getNode(id);
  if (node && !unfinished.has(node) && !isUploadedMediaNode(node)) mendNode(canvas, id, active);
}
