import { clampIndex } from '../../shared/clamp.ts';
import { findCatalogModel, getNodeModelId } from '../../shared/models/model-settings.ts';
import { createNodeDisplayTitle } from '../../shared/node-title.ts';
import { isVideoNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import { assemblePrompt } from '../document/inputs/prompt.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { getNodeDisplayUrl } from '../document/results/shown-picture.ts';

/** What a run was asked for and what became of it, whatever its node says later. */
export interface RunRecord {
  title: string;
  prompt: string;
  model?: string;
  resultUrl?: string;
  /** All that this run has made, without the results of earlier ones. */
  resultUrls?: readonly string[];
  /** How many pictures were ordered, when it was more than one. */
  ordered?: number;
  /** How a clip ends, known a moment after the clip. */
  lastFrame?: string;
  /** Why it failed. */
  reason?: string;
}

const records = new WeakMap<WorkflowNode, RunRecord>();

export function describeRun(node: WorkflowNode, nodes: NodeIndex): RunRecord {
  // Connected texts may be all that it says, but one scene has many shots.
  if (!node.prompt) return describe(node, assemblePrompt(node, nodes));
  const record = records.get(node) ?? describe(node, node.prompt);
  records.set(node, record);
  return record;
}

const describe = (node: WorkflowNode, words: string): RunRecord => ({
  title: createNodeDisplayTitle({ ...node, prompt: words }),
  prompt: node.prompt,
  model: findCatalogModel(getNodeModelId(node))?.name,
  ordered: node.type === 'Image' && node.variationCount !== 1 ? node.variationCount : undefined,
});

/** With what the node has just got, and what it lacks. */
export const addOutcome = (record: RunRecord, node: WorkflowNode): RunRecord => ({
  ...record,
  resultUrl: node.status === 'success' ? getNodeDisplayUrl(node) : undefined,
  resultUrls: node.status === 'success' ? newestResultsOf(node) : undefined,
  reason: node.errorMessage,
});

/** A run puts its pictures behind the earlier ones, and the card then shows its first. */
function newestResultsOf(node: WorkflowNode): readonly string[] {
  if (node.type !== 'Image') return [getNodeDisplayUrl(node) ?? ''].filter(Boolean);
  if (node.imageVariations) return node.imageVariations.flatMap(({ url }) => url ?? []);
  const urls = resultUrlsOf(node);
  return urls.slice(clampIndex(node.carouselIndex, urls.length));
}

/** Whether the node knows by now how the clip of this run ends. */
export const hasNewFrame = ({ resultUrl, lastFrame }: RunRecord, node: WorkflowNode) =>
  !lastFrame && isVideoNode(node) && Boolean(node.lastFrame) && node.resultUrl === resultUrl;
