import { clampIndex } from '../../shared/clamp.ts';
import { findCatalogModel, getNodeModelId } from '../../shared/models/model-settings.ts';
import { createNodeDisplayTitle } from '../../shared/node-title.ts';
import { isVideoNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import { assemblePrompt } from '../document/inputs/prompt.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { getNodeDisplayUrl } from '../document/results/shown-picture.ts';

/** What a job has ordered and its outcome. Later changes of the node don't affect it. */
export interface RunRecord {
  title: string;
  prompt: string;
  model?: string;
  resultUrl?: string;
  /** All results of this run, without those of earlier runs. */
  resultUrls?: readonly string[];
  /** The number of pictures ordered, if more than one. */
  ordered?: number;
  /** The last frame of a clip, which is extracted shortly after the clip arrives. */
  lastFrame?: string;
  /** Why the run failed. */
  reason?: string;
}

const records = new WeakMap<WorkflowNode, RunRecord>();

export function describeRun(node: WorkflowNode, nodes: NodeIndex): RunRecord {
  // Without a prompt of its own, the node is titled by its connected texts. Those can change any
  // time, so no record is reused.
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

/** Adds the node's new results and error to the record. */
export const addOutcome = (record: RunRecord, node: WorkflowNode): RunRecord => ({
  ...record,
  resultUrl: node.status === 'success' ? getNodeDisplayUrl(node) : undefined,
  resultUrls: node.status === 'success' ? newestResultsOf(node) : undefined,
  reason: node.errorMessage,
});

/** The results of the latest run. They come last, and the card shows the first of them. */
function newestResultsOf(node: WorkflowNode): readonly string[] {
  if (node.type !== 'Image') return [getNodeDisplayUrl(node) ?? ''].filter(Boolean);
  if (node.imageVariations) return node.imageVariations.flatMap(({ url }) => url ?? []);
  const urls = resultUrlsOf(node);
  return urls.slice(clampIndex(node.carouselIndex, urls.length));
}

/** Whether the last frame of the run's clip has arrived and is missing in the record. */
export const hasNewFrame = ({ resultUrl, lastFrame }: RunRecord, node: WorkflowNode) =>
  !lastFrame && isVideoNode(node) && Boolean(node.lastFrame) && node.resultUrl === resultUrl;
