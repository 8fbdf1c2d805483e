import {
  isVideoNode,
  type NodePatch,
  type ProviderGeneration,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { resultUrlsOf } from './image-results.ts';
import { mediaUrlKey } from './media-key.ts';
import { shownPicture } from './shown-picture.ts';

type Made = Pick<WorkflowNode, 'resultUrl' | 'providerGeneration'>;

/** The provider's data about the shown result. Services use it to continue exactly this result. */
export function shownGeneration(node: WorkflowNode): ProviderGeneration | undefined {
  const shown = isVideoNode(node) ? node.resultUrl : shownPicture(node)?.url;
  const key = shown && mediaUrlKey(shown);
  return node.resultGenerations?.find(({ resultUrl }) => mediaUrlKey(resultUrl) === key)
    ?.providerGeneration;
}

/** Adds the providers' data about new results. Data for several results is stored with the first one. */
export function addGenerations(node: WorkflowNode, made: readonly Made[]): NodePatch {
  const added = made.flatMap(({ resultUrl, providerGeneration }) =>
    resultUrl && providerGeneration ? { resultUrl, providerGeneration } : [],
  );
  const keys = new Set(added.map(({ resultUrl }) => mediaUrlKey(resultUrl)));
  const kept = (node.resultGenerations ?? []).filter(
    ({ resultUrl }) => !keys.has(mediaUrlKey(resultUrl)),
  );
  return {
    providerGeneration: made[0]?.providerGeneration,
    resultGenerations: [...kept, ...added],
  };
}

/**
 * Older projects stored only the data of the last run. It belongs to the newest clip, or to the only
 * picture.
 */
export function readGenerations(node: WorkflowNode): WorkflowNode {
  const { providerGeneration, resultGenerations } = node;
  const isGiven = node.isEditedAsset || node.isUploadedAsset;
  if (!providerGeneration || resultGenerations || isGiven) return node;
  const urls = resultUrlsOf(node);
  const resultUrl = isVideoNode(node) || urls.length === 1 ? urls.at(-1) : undefined;
  return { ...node, ...addGenerations(node, [{ resultUrl, providerGeneration }]) };
}
