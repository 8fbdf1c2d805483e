import {
  isNodeAtWork,
  type NodePatch,
  type NodeResults,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { createNodeId } from '../node-id.ts';
import { withoutVariations } from '../results/shown-picture.ts';
import { restingStatus } from '../results/state-without-run.ts';

const RESULTS: Record<keyof NodeResults, true> = {
  resultUrl: true,
  resultUrls: true,
  carouselIndex: true,
  imageVariations: true,
  resultAspectRatio: true,
  resultAspectRatios: true,
  carouselSettings: true,
  imageArrayConnections: true,
  firstFrame: true,
  lastFrame: true,
  lastVideoGenerationSettings: true,
  inputUrl: true,
  isUploadedAsset: true,
  uploadedAssetMimeType: true,
  isEditedAsset: true,
  audioViewMode: true,
  detectedFaces: true,
  faceDetectionStatus: true,
  providerGeneration: true,
  resultGenerations: true,
};
/** What depends on the results, or on the inputs with which they were made. */
const BESIDE_RESULTS: readonly (keyof NodePatch)[] = [
  'selectedVideoFrameUrl',
  'selectedVideoFrameTime',
  'selectedVideoFrameSourceNodeId',
  'generationInputs',
  'generationTextCount',
  'generationTextHashes',
  'fittedWidth',
];
const PROGRESS: readonly (keyof NodePatch)[] = [
  'errorMessage',
  'generationErrorDetails',
  'generationJobId',
  'generationStartTime',
  'generationCancelable',
  'generationRecoveryLabel',
];
const LINK: readonly (keyof NodePatch)[] = ['linkPreview', 'linkPreviewStatus', 'linkUrl'];

function without(node: WorkflowNode, fields: readonly (keyof NodePatch)[]): WorkflowNode {
  const left = { ...node };
  for (const field of fields) delete left[field];
  return left;
}

/** The node without its results, errors and generation data. */
export function resetGenerationState(node: WorkflowNode): WorkflowNode {
  const lastImprovedPrompt =
    node.lastImprovedPrompt ?? (node.promptImproved ? node.prompt : undefined);
  return {
    ...without(node, [
      ...(Object.keys(RESULTS) as (keyof NodeResults)[]),
      ...BESIDE_RESULTS,
      ...PROGRESS,
      ...(node.type === 'Link' ? [] : LINK),
    ]),
    status: 'idle',
    ...(lastImprovedPrompt !== undefined && { lastImprovedPrompt }),
  };
}

/** A copy of the node with its results. A running generation belongs to the original and is left out. */
export function copyWithResults(node: WorkflowNode): WorkflowNode {
  // With the connections of a stack, splitting the copy would affect the original's pictures.
  const kept = without(node, ['generationJobId', 'generationStartTime', 'imageArrayConnections']);
  if (!isNodeAtWork(node)) return kept;
  return {
    ...without({ ...kept, ...withoutVariations(node) }, ['imageVariations', ...PROGRESS]),
    status: restingStatus(node),
  };
}

const COPY_OFFSET = 20;

/** A changed copy without results, for a change that must not affect the original. */
export const duplicateNodeWithPatch = (
  node: WorkflowNode,
  id: string,
  patch: NodePatch,
): WorkflowNode => ({
  ...without({ ...structuredClone(resetGenerationState(node)), ...patch }, ['groupId']),
  id,
  x: node.x + COPY_OFFSET,
  y: node.y + COPY_OFFSET,
});

/**
 * The node without its results. For a freeze frame, the chosen time stays, so that its picture is taken
 * again.
 */
const askAgain = (node: WorkflowNode): WorkflowNode => ({
  ...resetGenerationState(node),
  ...(node.selectedVideoFrameSourceNodeId && {
    selectedVideoFrameTime: node.selectedVideoFrameTime,
    selectedVideoFrameSourceNodeId: node.selectedVideoFrameSourceNodeId,
  }),
});

/**
 * A copy a little further than its original. It still has the original's callout code, from which the document
 * derives a new one.
 */
export function duplicateNode(node: WorkflowNode, { withResults }: { withResults: boolean }) {
  // Uploads and references can't be generated again, so their copies always keep the results.
  const isWhole = withResults || node.isUploadedAsset || node.referenceAssetId;
  const copy = structuredClone(isWhole ? copyWithResults(node) : askAgain(node));
  return {
    ...without(copy, ['groupId']),
    id: createNodeId(),
    x: node.x + COPY_OFFSET,
    y: node.y + COPY_OFFSET,
    ...(node.type === 'Text' && { textMode: 'editing' }),
  };
}
