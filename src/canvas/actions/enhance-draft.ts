/*
 * Turns a finished draft clip into an order for its final film. finalModelOf reads the generation
 * that the node shows, and both availability and run ask it, so a clip that no longer qualifies is
 * left alone. The run builds a connected video node with the final model, puts it on the canvas
 * and then generates it.
 */
import { setUpByOthers } from '../../../shared/models/node-choice.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { createConnectedNode } from '../../document/node-factory.ts';
import { shownGeneration } from '../../document/results/result-generations.ts';
import { canvas } from '../../document/store.ts';
import { startWithModel } from '../../models/start-model.ts';
import { generateNodes } from '../../queue/index.ts';
import { placeNewNode, putOnCanvas } from '../view/put-on-canvas.ts';
import type { CanvasAction } from './action.ts';

/** For each model that makes drafts, the model that makes the final film from them. */
const FINAL_MODELS: Readonly<Record<string, string>> = {
  'fal-flux-3-video-draft': 'fal-flux-3-video',
  'runware-flux-3-video-draft': 'runware-flux-3-video',
};

export function finalModelOf(node: WorkflowNode | undefined) {
  if (node?.type !== 'Video' || node.status !== 'success') return undefined;
  const { draftId, modelId = '', providerId } = shownGeneration(node) ?? {};
  const final = FINAL_MODELS[modelId];
  // The provider has to match the final model's prefix: a fal-flux-3-video-draft clip with
  // provider fal gives fal-flux-3-video, with any other provider nothing. A clip without a draftId
  // gives nothing either.
  return draftId && final?.startsWith(`${providerId}-`) ? final : undefined;
}

/** Adds a node beside a draft clip that makes its final film, and starts it. */
export const enhanceDraft: CanvasAction = {
  id: 'enhance-draft',
  label: 'Enhanced Draft',
  isAvailable: ({ nodeIds }) => finalModelOf(canvas.getNode(nodeIds[0] ?? '')) !== undefined,
  run({ nodeIds }) {
    const draft = canvas.getNode(nodeIds[0] ?? '');
    const model = finalModelOf(draft);
    if (!draft || !model) return;
    const { viewport } = canvas.getState();
    // The fields after the spread win over those that the start settings bring along.
    const { node } = createConnectedNode('Video', draft, { side: 'right' }, viewport, {
      ...setUpByOthers(startWithModel('Video', model)),
      title: 'Enhanced Draft',
      videoMode: 'draft-enhance',
      resolution: '720p',
    });
    putOnCanvas({ kind: 'add', nodes: [placeNewNode(node, draft)] });
    // Only the id is handed over, so the node has to be on the canvas by now.
    generateNodes([node.id]);
  },
};
