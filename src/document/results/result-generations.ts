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

/**
 * How the picture or clip that the node shows came about. A service goes on from what this names, so
 * it is that result's own or nothing.
 */
export function shownGeneration(node: WorkflowNode): ProviderGeneration | undefined {
  const shown = isVideoNode(node) ? node.resultUrl : shownPicture(node)?.url;
  const key = shown && mediaUrlKey(shown);
  return node.resultGenerations?.find(({ resultUrl }) => mediaUrlKey(resultUrl) === key)
    ?.providerGeneration;
}

/** The node with what the services say of its new results; a record is that of the first result it came with. */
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

/** Earlier versions kept only the last run's record: it is that of the newest clip, or of a lone picture. */
export function readGenerations(node: WorkflowNode): WorkflowNode {
  const { providerGeneration, resultGenerations } = node;
  const isGiven = node.isEditedAsset || node.isUploadedAsset;
  if (!providerGeneration || resultGenerations || isGiven) return node;
  const urls = resultUrlsOf(node);
  const resultUrl = isVideoNode(node) || urls.length === 1 ? urls.at(-1) : undefined;
  return { ...node, ...addGenerations(node, [{ resultUrl, providerGeneration }]) };
}
