import { canonicalJson } from '../../../shared/fields.ts';
import {
  type GenerationInput,
  isNodeAtWork,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { hashConnectedTexts } from '../../document/inputs/prompt.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { imageSettingsOf, resultUrlsOf } from '../../document/results/image-results.ts';
import { videoSettingsOf } from '../../document/results/video-results.ts';
import { getImageInputs } from '../../generation/image-inputs.ts';
import { getVideoInputs } from '../../generation/video-inputs.ts';

/**
 * Whether the node has a result, and would be generated with the same words, settings and inputs again. It
 * also has one after another take has failed.
 */
export function isFinishedAsIs(node: WorkflowNode, nodes: NodeIndex) {
  if (isNodeAtWork(node) || resultUrlsOf(node).length === 0) return false;
  const { carouselSettings, generationSettledAt = Number.POSITIVE_INFINITY } = node;
  const settings = canonicalJson(
    node.type === 'Image' ? imageSettingsOf(node) : videoSettingsOf(node),
  );
  const made = carouselSettings?.map(canonicalJson) ?? [settings];
  const isNewer = (id: string) => (nodes.get(id)?.generationSettledAt ?? 0) > generationSettledAt;
  // An earlier result, to which somebody has returned, may have had more inputs than are noted of the last.
  const isLast = made.at(-1) === settings;
  return (
    made.includes(settings) &&
    !node.parentIds.some(isNewer) &&
    !hasNewText(node, nodes) &&
    !(isLast && hasNewMedia(node, nodes))
  );
}

const hasNewText = (node: WorkflowNode, nodes: NodeIndex) =>
  hashConnectedTexts(node, nodes).some(
    (hash) => node.generationTextHashes?.includes(hash) === false,
  );

/** Whether a picture, clip or sound would go along that the last result didn't have. */
function hasNewMedia(node: WorkflowNode, nodes: NodeIndex) {
  const { generationInputs: used } = node;
  // Once cards are combined, the same picture comes from another card.
  const isNew = ({ parentNodeId, sourceUrl }: GenerationInput) =>
    used?.every((one) => one.parentNodeId !== parentNodeId && one.sourceUrl !== sourceUrl);
  return findMediaInputs(node, nodes).some(isNew);
}

function findMediaInputs(node: WorkflowNode, nodes: NodeIndex) {
  if (node.type === 'Image') return getImageInputs(node, nodes);
  try {
    return node.type === 'Video' ? getVideoInputs(node, nodes).generationInputs : [];
  } catch {
    // These inputs can't be ordered.
    return [];
  }
}
