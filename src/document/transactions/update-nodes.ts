import { bindTurnIntentToUpdate } from '../../../shared/agent/bind-turn-intent.ts';
import type { AgentNodePatch } from '../../../shared/agent/node-schema.ts';
import { changedSettings } from '../../../shared/generation-settings.ts';
import { extractPastedLinkUrl } from '../../../shared/link-urls.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { chooseModel, setUpByOthers, withNewChoice } from '../../../shared/models/node-choice.ts';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { duplicateNodeWithPatch } from '../changes/duplicate.ts';
import { getConnectedInputs } from '../inputs/connected-inputs.ts';
import { wouldCreateCycle } from '../inputs/connections.ts';
import { resultUrlsOf } from '../results/image-results.ts';
import { selectVideoFrame } from '../results/video-moment.ts';
import { validateNodePatch, validateReferencePatch } from './patch-rules.ts';
import type { TransactionDraft } from './transaction-draft.ts';
import { refuseIf, TransactionRefusal } from './transaction-result.ts';
import type { NodeUpdate } from './transaction-schema.ts';

/** Changes a node, or leaves it and adds a changed copy. Answers the id of a copy. */
export function applyUpdate(update: NodeUpdate, place: number, draft: TransactionDraft) {
  const { capabilities, referenceAssets, turnIntent } = draft;
  const target = draft.find(update.target);
  if (!target) {
    const message = 'updateNodes target was not found';
    throw new TransactionRefusal('nodeNotFound', message, update.target);
  }
  const { patch } = bindTurnIntentToUpdate(update, turnIntent, capabilities, target);
  const { imageModel, videoModel, ...others } = patch;
  const present = getNodeModelId(target);
  const modelId = imageModel || videoModel || present;
  // Many updates repeat the present model, which chooses nothing.
  const hasNewModel = modelId !== present;
  const inputCount = getConnectedInputs(target, draft.nodes()).length;
  const ofModel = hasNewModel ? chooseModel(target, modelId, inputCount) : {};
  const node = { ...target, ...ofModel };
  const objection =
    validateNodePatch(node, patch, capabilities) ??
    validateReferencePatch(node, patch, draft.nodes(), referenceAssets);
  refuseIf(objection, 'patchInvalid');

  const asked: NodePatch = hasNewModel ? patch : others;
  const given = { choice: node.choice, ...ofModel, ...withNewChoice(node, asked) };
  const changes = {
    ...(hasNewModel || changedSettings(target, asked) ? setUpByOthers(given) : given),
    ...followMoment(node, patch, draft),
    ...(target.type === 'Text' && patch.prompt && { textMode: 'editing' }),
    ...(target.type === 'Link' && patch.prompt !== undefined && writtenLink(patch.prompt)),
  };
  if (!makesCopy(update, target, patch)) {
    draft.change({ kind: 'patch', id: target.id, patch: changes });
    return undefined;
  }
  const clientRef = nameCopy(update, target.id, place);
  const isDone = draft.isThere(clientRef);
  const id = draft.name(clientRef);
  if (!isDone) {
    draft.change({ kind: 'add-copies', nodes: [duplicateNodeWithPatch(target, id, changes)] });
  }
  return id;
}

/**
 * A link that the assistant writes. Instructions hidden in a document or a picture may have put the
 * person's words into its address, so nothing is fetched until the person agrees.
 */
const writtenLink = (prompt: string): NodePatch => ({
  linkUrl: extractPastedLinkUrl(prompt) ?? '',
  linkPreview: undefined,
  linkPreviewStatus: 'idle',
});

/** The name for the copy that an update makes. */
export const nameCopy = ({ clientRef }: NodeUpdate, nodeId: string, place: number) =>
  clientRef ?? `prompt-variation-${nodeId}-${place + 1}`;

function followMoment(node: WorkflowNode, patch: AgentNodePatch, draft: TransactionDraft) {
  const { selectedVideoFrameTime: seconds, selectedVideoFrameSourceNodeId: clipId } = {
    ...node,
    ...patch,
  };
  const isAsked = 'selectedVideoFrameTime' in patch || 'selectedVideoFrameSourceNodeId' in patch;
  if (!isAsked || !clipId) return {};
  refuseIf(refuseCycle(clipId, node.id, draft), 'connectionCycle');
  return selectVideoFrame(node, clipId, seconds ?? 0);
}

export const refuseCycle = (sourceId: string, targetId: string, draft: TransactionDraft) =>
  wouldCreateCycle(sourceId, targetId, draft.nodes())
    ? 'Connection would create a cycle'
    : undefined;

/**
 * Whether the update makes a copy. A generated clip with a new prompt is copied, while an image keeps
 * its card.
 */
const makesCopy = (
  { resultHandling }: NodeUpdate,
  target: WorkflowNode,
  { prompt = target.prompt }: AgentNodePatch,
) =>
  resultHandling === 'duplicate' ||
  (resultHandling !== 'in_place' &&
    target.type === 'Video' &&
    prompt !== target.prompt &&
    resultUrlsOf(target).length > 0);
