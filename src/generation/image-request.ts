/*
 * Turns an image node and its connections into the fields of an image request. Settings come from
 * getNodeSettings and the model from getRequestedModelId; the aspect ratio is rewritten for that
 * model, and an earlier Google interaction is looked up among the connected nodes so that the
 * model can go on from it. The number of variations is worked out apart from the request, by
 * countVariations.
 */
import { getModelExtraCapabilities } from '../../shared/catalog/model-capabilities.ts';
import type { ImageGenerationRequest } from '../../shared/generation-requests.ts';
import type { OrderField } from '../../shared/generation-settings.ts';
import { getRequestedModelId } from '../../shared/models/model-settings.ts';
import { openAiSizeOf } from '../../shared/services/openai-sizes.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { getNodeSettings } from '../document/changes/node-order.ts';
import { getConnectedInputs } from '../document/inputs/connected-inputs.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { shownGeneration } from '../document/results/result-generations.ts';

const SIZED_IN_POINTS = ['gpt-image-2', 'gpt-image-1.5'];

/** The aspect ratio in the form that the model takes. Some models take only certain sizes in pixels. */
export function toImageSizeParameter(aspectRatio: string | undefined, modelId = '') {
  if (!aspectRatio || aspectRatio === 'Auto') return 'auto';
  // Models outside the list get the ratio as it was chosen: "16:9" goes out as "16:9".
  if (!SIZED_IN_POINTS.includes(modelId)) return aspectRatio;
  return openAiSizeOf(modelId, aspectRatio) ?? 'auto';
}

/** How many pictures one run of the node generates. */
export function countVariations(node: WorkflowNode, nodes: NodeIndex): 1 | 2 | 4 {
  const { variationCount } = getNodeSettings(node, nodes);
  // Other counts, such as 3 or none at all, mean one picture.
  return variationCount === 2 || variationCount === 4 ? variationCount : 1;
}

/** The fields of the image request that are the same for all variations. */
export function buildImageRequest(
  node: WorkflowNode,
  nodes: NodeIndex,
  { prompt, images }: { prompt: string; images: string[] },
): ImageGenerationRequest {
  const imageModel = getRequestedModelId(node);
  const told = getNodeSettings(node, nodes);
  // The satisfies clause fails the type check when image orders gain a field that is not listed
  // here. Variations are exempt, as they are not among these shared fields.
  const settings = {
    aspectRatio: toImageSizeParameter(told.aspectRatio, imageModel),
    resolution: told.resolution,
    imageQuality: told.imageQuality,
    transparentBackground: told.transparentBackground,
    webSearch: told.webSearch,
    thinkingLevel: told.thinkingLevel,
    klingReferenceMode: told.klingReferenceMode,
    klingFaceIntensity: told.klingFaceIntensity,
    klingSubjectIntensity: told.klingSubjectIntensity,
  } satisfies Record<Exclude<OrderField<'image'>, 'variations'>, unknown>;
  return {
    nodeId: node.id,
    prompt,
    imageModel,
    ...settings,
    imageBase64: images.length > 0 ? images : undefined,
    previousInteractionId: findPreviousInteraction(node, nodes),
  };
}

/** The interaction that made the connected picture. Some Google models can continue it. */
function findPreviousInteraction(node: WorkflowNode, nodes: NodeIndex) {
  const modelId = normalize(getRequestedModelId(node));
  const goesOn = node.type === 'Image' && getModelExtraCapabilities(modelId).statefulInteraction;
  if (!goesOn) return undefined;
  // The first match in the order of the inputs wins: made by Google, with this same model, and
  // with an interaction id that is not blank. Case and outer spaces of the model ids don't matter.
  return getConnectedInputs(node, nodes)
    .map(({ source }) => shownGeneration(source))
    .find(
      (made) =>
        made?.providerId === 'google' &&
        normalize(made.modelId) === modelId &&
        made.interactionId?.trim(),
    )
    ?.interactionId?.trim();
}

const normalize = (text: string) => text.trim().toLowerCase();
