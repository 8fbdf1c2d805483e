/*
 * Checks a list of requested node ids and reports for each whether its picture can be read, and
 * where. One unreadable node makes the whole answer not ok, but the entries of the others are
 * still returned.
 */
import type { ReadableImageEntry } from '../../../shared/agent/canvas-context.ts';
import { readImageNodesInput } from '../../../shared/agent/operation-schema.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import type { Canvas } from '../../document/store.ts';
import { describeProblem } from '../../document/transactions/transaction-schema.ts';
import { type Outcome, refuse } from './outcome.ts';

/** Answers where the pictures of nodes can be read. */
export function readImages(input: unknown, canvas: Canvas): Outcome {
  const { success, data, error } = readImageNodesInput.safeParse(input);
  if (!success) return refuse(describeProblem(error, 'readImageNodes input is invalid'));
  const images = data.nodeIds.map((nodeId) => readImage(nodeId, canvas.getNode(nodeId)));
  // Only the first unreadable node is named in the error; the rest show `hasImage: false` in their
  // entries.
  const missing = images.find(({ hasImage }) => !hasImage);
  return {
    ok: !missing,
    images,
    ...(missing && { error: `Node ${missing.nodeId} does not have a readable image result` }),
  };
}

function readImage(nodeId: string, node: WorkflowNode | undefined): ReadableImageEntry {
  // An unknown id, a node of another type or one without a picture falls back to an empty object,
  // so `url` is undefined and `hasImage` false.
  const { url, sourceKind } = (node?.type === 'Image' && shownPicture(node)) || {};
  // A freeze frame has a picture without having been generated.
  const isReady = node?.status === 'success' || sourceKind === 'selected-video-frame';
  const hasImage = isReady && url !== undefined;
  // An unknown node gets the status `error`. The address is given only for pictures under
  // `/library/`.
  return {
    nodeId,
    ...(node?.title !== undefined && { nodeTitle: node.title }),
    status: node?.status ?? 'error',
    hasImage,
    ...(hasImage && url.startsWith('/library/') && { imageUrl: url }),
  };
}
