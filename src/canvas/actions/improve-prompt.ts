/*
 * Has a node's prompt rewritten by a service behind the shell and puts the answer into the node. A
 * rewrite is either asked for directly or follows a change of model, and then only if the prompt
 * is still the improved one. Both ways meet in one function, which describes the node, its variant
 * and its media inputs, sends the request and stores the words. The id given out at the start of a
 * request accompanies it to its end, so a late answer can be told from the current one.
 */
import { messageOf } from '../../../shared/failure.ts';
import type { Payload } from '../../../shared/ipc-contracts.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import {
  isAudioNodeType,
  isVideoNode,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { callShell } from '../../backend/shell.ts';
import { timeZone } from '../../backend/time-zone.ts';
import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import { parentsOf } from '../../document/inputs/connections.ts';
import { getVideoSetup } from '../../document/inputs/video-setup.ts';
import { indexNodes, type NodeIndex } from '../../document/node-index.ts';
import { getNodeDisplayUrl } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import type { MediaModel } from '../../models/model-groups.ts';
import {
  finishPromptImprovement,
  isCurrentPromptImprovement,
  startPromptImprovement,
} from '../../models/prompt-improvements.ts';
import { getSignInIdToken } from '../../session/index.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { rememberProject } from '../../workflow/home.ts';

type PromptRequest = Payload<'improve-prompt'>;

/** Only the prompts of images and videos can be rewritten. */
export const canImprovePrompt = (type: NodeType) => type === 'Image' || type === 'Video';

/** Rewrites a node's prompt for its model, starting from the person's own last words. */
export const improvePrompt = (id: string, models: readonly MediaModel[]) =>
  rewrite(id, models, 'improve');

/** Whether the prompt is still as it was improved. Afterwards the person may have written another one. */
export const hasImprovedPrompt = ({ prompt, lastImprovedPrompt }: WorkflowNode) =>
  prompt !== '' && prompt === lastImprovedPrompt;

/** Rewrites an improved prompt when another model takes the place of the one it was written for. */
export function adjustPromptToModel(id: string, models: readonly MediaModel[]) {
  const node = canvas.getNode(id);
  if (!node || !hasImprovedPrompt(node) || !canImprovePrompt(node.type)) return;
  // The model is read from the node, so the new one has to be set there before this call. If the
  // list lacks it, its id serves as the name.
  const modelId = getNodeModelId(node);
  const name = models.find((model) => model.id === modelId)?.name ?? modelId;
  return rewrite(id, models, 'adjust-model', `Adjusting for ${name} model`);
}

async function rewrite(
  id: string,
  models: readonly MediaModel[],
  mode: PromptRequest['mode'],
  loadingText?: string,
) {
  const node = canvas.getNode(id);
  if (!node) return;
  const { nodes } = canvas.getState();
  // Node, inputs and project are all taken before the first await, so the request describes the
  // moment of the call even if the canvas changes meanwhile.
  const described = describe(node, indexNodes(nodes));
  const itsProject = rememberProject();
  const requestId = startPromptImprovement(id, loadingText);
  // A blank prompt is fine as long as a medium is connected. The check follows the start because
  // the message needs a request id to be reported under.
  if (!described.prompt && described.inputs.length === 0) {
    return finishPromptImprovement(id, requestId, 'Add a prompt or a media input first.');
  }
  try {
    const { improvedPrompt, recommendedModelIds } = await callShell('improve-prompt', {
      ...described,
      mode,
      availableModels: models.map(({ id, name, provider }) => ({ id, name, provider })),
      idToken: (await getSignInIdToken()) ?? undefined,
      ...timeZone(),
    });
    // The same text goes into both fields, and hasImprovedPrompt compares them. As soon as the
    // person changes the prompt they differ, and a change of model no longer rewrites it.
    const words = { prompt: improvedPrompt, lastImprovedPrompt: improvedPrompt };
    const patch = { ...words, promptImproved: true, recommendedModelIds };
    // If another project is open by now, the answer goes to the stored one, with the prompt from
    // the start as the condition. In the open project the request id decides instead, and an
    // outdated answer is dropped.
    if (!itsProject.isOpen()) {
      await itsProject.changeStored({ kind: 'patch', id, patch, where: { prompt: node.prompt } });
    } else if (isCurrentPromptImprovement(id, requestId)) {
      canvas.endStep();
      canvas.edit({ kind: 'patch', id, patch });
      speak('The prompt is rewritten');
    }
    finishPromptImprovement(id, requestId);
  } catch (cause) {
    // A failed sign-in, request or stored change ends here too, so the improvement is finished in
    // every case. An error without a message gets the general text.
    finishPromptImprovement(id, requestId, messageOf(cause) || 'Failed to improve prompt');
  }
}

function describe(node: WorkflowNode, nodes: NodeIndex) {
  const nodeType: PromptRequest['nodeType'] = node.type === 'Video' ? 'video' : 'image';
  return {
    prompt: node.prompt.trim(),
    previousImprovedPrompt: node.lastImprovedPrompt,
    nodeType,
    nodeVariant: variantOf(node, nodes),
    currentModelId: getNodeModelId(node),
    inputs: parentsOf(node, nodes).flatMap((parent) => {
      // Texts and parents without a medium to show are left out. A node with a blank prompt that
      // is fed only by a text therefore counts as having no input and is refused.
      const url = parent.type === 'Text' ? undefined : getNodeDisplayUrl(parent);
      return url ? [{ kind: kindOf(parent), url, mediaType: parent.uploadedAssetMimeType }] : [];
    }),
  };
}

const kindOf = (node: WorkflowNode): 'image' | 'video' | 'audio' => {
  if (isVideoNode(node)) return 'video';
  return isAudioNodeType(node.type) ? 'audio' : 'image';
};

function variantOf(node: WorkflowNode, nodes: NodeIndex): PromptRequest['nodeVariant'] {
  if (node.type === 'Video') {
    const { mode } = getVideoSetup(node, nodes);
    // The service knows no mode for finished drafts; their prompt is like that of the original clip.
    return mode === 'draft-enhance' ? 'text-to-video' : mode;
  }
  // No input gives text-to-image, one gives image-to-image, and three give multi-image.
  const count = getConnectedInputs(node, nodes).length;
  if (count === 0) return 'text-to-image';
  return count === 1 ? 'image-to-image' : 'multi-image';
}
