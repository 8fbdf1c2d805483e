import { isObject } from '../../../shared/fields.ts';
import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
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
  const settings = writeSorted(
    node.type === 'Image' ? imageSettingsOf(node) : videoSettingsOf(node),
  );
  const isMadeSo = carouselSettings?.some((made) => writeSorted(made) === settings) ?? true;
  const isNewer = (id: string) => (nodes.get(id)?.generationSettledAt ?? 0) > generationSettledAt;
  return isMadeSo && !node.parentIds.some(isNewer) && !hasNewInput(node, nodes);
}

/** The settings as text, with their fields in the same order: a saved project has them in another one. */
const writeSorted = (settings: object) =>
  JSON.stringify(settings, (_name, value) =>
    isObject(value) ? Object.fromEntries(Object.entries(value).sort()) : value,
  );

/** Whether a text or a picture would go along that the last result didn't have. */
function hasNewInput(node: WorkflowNode, nodes: NodeIndex) {
  const { generationInputs, generationTextHashes } = node;
  const usedIds = generationInputs?.map(({ parentNodeId }) => parentNodeId);
  const isNewText = (hash: number) => generationTextHashes?.includes(hash) === false;
  return (
    hashConnectedTexts(node, nodes).some(isNewText) ||
    findMediaInputs(node, nodes).some(
      ({ parentNodeId }) => usedIds?.includes(parentNodeId) === false,
    )
  );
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
