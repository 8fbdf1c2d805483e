import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { imageSettingsOf, resultUrlsOf } from '../../document/results/image-results.ts';
import { videoSettingsOf } from '../../document/results/video-results.ts';

/**
 * Whether the node has a result, and would be generated with the same words, settings and inputs again. It
 * also has one after another take has failed.
 */
export function isFinishedAsIs(node: WorkflowNode, nodes: NodeIndex) {
  if (isNodeAtWork(node) || resultUrlsOf(node).length === 0) return false;
  const { carouselSettings, generationSettledAt = Number.POSITIVE_INFINITY } = node;
  const settings = JSON.stringify(
    node.type === 'Image' ? imageSettingsOf(node) : videoSettingsOf(node),
  );
  const isMadeSo = carouselSettings?.some((made) => JSON.stringify(made) === settings) ?? true;
  const isNewer = (id: string) => (nodes.get(id)?.generationSettledAt ?? 0) > generationSettledAt;
  return isMadeSo && !node.parentIds.some(isNewer);
}
