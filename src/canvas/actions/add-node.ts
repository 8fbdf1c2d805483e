import { findVideoModel, VIDEO_MODELS } from '../../../shared/providers.ts';
import {
  isAudioNodeType,
  type NodePatch,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { report } from '../../analytics/report.ts';
import { getActiveModelIds } from '../../generation/available-models.ts';
import { getModelDefaultSettings } from '../../generation/model-settings.ts';
import { awaitPrompt } from '../controls/prompt-cursor.ts';
import { connectNodes } from '../model/connecting.ts';
import type { CanvasChange } from '../model/document.ts';
import { moveClear } from '../model/free-place.ts';
import { createConnectedNode, createNodeAt } from '../model/node-factory.ts';
import { canvas } from '../store.ts';
import { revealNodes } from '../view/focus.ts';
import type { ActionContext, CanvasAction } from './action.ts';

/** Adds a node where the pointer is; called from a connector it is connected at once. */
export const addNode = (
  type: NodeType,
  { name = type, fields = {} }: { name?: string; fields?: NodePatch } = {},
): CanvasAction => ({
  id: `add-${name.toLowerCase().replace(' ', '-')}`,
  label: name,
  isAvailable: (context) => planNode(type, fields, context) !== undefined,
  run(context) {
    const plan = planNode(type, fields, context);
    if (!plan) return;
    canvas.edit(plan.changes);
    canvas.select([plan.id]);
    awaitPrompt(plan.id);
    if (context.side)
      revealNodes([plan.id, ...context.nodeIds].flatMap((id) => canvas.getNode(id) ?? []));
    report((analytics) => analytics.trackNodeCreated({ node_type: type }, { surface: 'desktop' }));
  },
});

/** Nothing when the rules forbid the connection that was asked for. */
function planNode(
  type: NodeType,
  fields: NodePatch,
  { nodeIds, side, point }: ActionContext,
): { id: string; changes: CanvasChange[] } | undefined {
  const { nodes, viewport } = canvas.getState();
  if (!side) {
    const node = { ...createNodeAt(type, point ?? { x: 0, y: 0 }, viewport), ...fields };
    return { id: node.id, changes: [{ kind: 'add', nodes: [node] }] };
  }
  const source = canvas.getNode(nodeIds[0] ?? '');
  if (!source) return undefined;
  const created = createConnectedNode(type, source, { side, dropPoint: point }, viewport).node;
  const given = {
    ...created,
    ...fields,
    ...(side === 'right' && isAudioNodeType(source.type) && modelForSound(created)),
    parentIds: [],
  };
  // What is dropped somewhere stays there.
  const node = point ? given : moveClear(given, nodes);
  const connections =
    side === 'right'
      ? connectNodes(nodeIds, node.id, [...nodes, node])
      : connectNodes([node.id], source.id, [...nodes, node]);
  if (connections.length === 0) return undefined;
  return { id: node.id, changes: [{ kind: 'add', nodes: [node] }, ...connections] };
}

/** Few models listen: a clip to a sound starts with one of them. */
function modelForSound({ type, videoModel }: WorkflowNode): NodePatch {
  if (type !== 'Video' || findVideoModel(videoModel)?.supportsReferenceAudios) return {};
  const active = getActiveModelIds();
  const model = VIDEO_MODELS.find(
    ({ id, supportsReferenceAudios }) => supportsReferenceAudios && active.has(id),
  );
  return model
    ? { ...getModelDefaultSettings(model.id), model: model.id, videoModel: model.id }
    : {};
}
