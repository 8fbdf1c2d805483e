import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { createNodeId } from '../node-id.ts';
import { withoutVariations } from '../results/shown-picture.ts';
import { restingStatus } from '../results/state-without-run.ts';

const RESULTS: readonly (keyof NodePatch)[] = [
  'resultUrl',
  'resultUrls',
  'providerGeneration',
  'resultGenerations',
  'carouselIndex',
  'carouselSettings',
  'imageVariations',
  'imageArrayConnections',
  'resultAspectRatio',
  'resultAspectRatios',
  'lastFrame',
  'lastVideoGenerationSettings',
  'inputUrl',
  'isUploadedAsset',
  'uploadedAssetMimeType',
  'isEditedAsset',
  'audioViewMode',
  'detectedFaces',
  'faceDetectionStatus',
  'selectedVideoFrameUrl',
  'selectedVideoFrameTime',
  'selectedVideoFrameSourceNodeId',
  'generationInputs',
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

/** The node as it was before anything was made with it. */
export function resetGenerationState(node: WorkflowNode): WorkflowNode {
  const lastImprovedPrompt =
    node.lastImprovedPrompt ?? (node.promptImproved ? node.prompt : undefined);
  return {
    ...without(node, [...RESULTS, ...PROGRESS, ...(node.type === 'Link' ? [] : LINK)]),
    status: 'idle',
    ...(lastImprovedPrompt !== undefined && { lastImprovedPrompt }),
  };
}

/** The node with all it shows; what is being made for the original doesn't come along. */
export function keepResults(node: WorkflowNode): WorkflowNode {
  // Splitting a copied stack would otherwise take the original's pictures apart.
  const kept = without(node, ['generationJobId', 'generationStartTime', 'imageArrayConnections']);
  if (!isNodeAtWork(node)) return kept;
  return {
    ...without({ ...kept, ...withoutVariations(node) }, ['imageVariations', ...PROGRESS]),
    status: restingStatus(node),
  };
}

export const COPY_OFFSET = 20;

/** For a change that shall not touch the original: the copy starts anew with what is asked of it. */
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

/** Which moment of a clip an image stands for is what was asked for, and its picture is taken anew. */
const askAgain = (node: WorkflowNode): WorkflowNode => ({
  ...resetGenerationState(node),
  ...(node.selectedVideoFrameSourceNodeId && {
    selectedVideoFrameTime: node.selectedVideoFrameTime,
    selectedVideoFrameSourceNodeId: node.selectedVideoFrameSourceNodeId,
  }),
});

/** A copy beside its original, with the original's callout code for the document to derive from. */
export function duplicateNode(node: WorkflowNode, { withResults }: { withResults: boolean }) {
  // Nothing was asked for what came from a file or the library: without it, the copy would be empty.
  const isWhole = withResults || node.isUploadedAsset || node.referenceAssetId;
  const copy = structuredClone(isWhole ? keepResults(node) : askAgain(node));
  return {
    ...without(copy, ['groupId']),
    id: createNodeId(),
    x: node.x + COPY_OFFSET,
    y: node.y + COPY_OFFSET,
    ...(node.type === 'Text' && { textMode: 'editing' }),
  };
}
