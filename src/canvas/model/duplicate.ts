import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';

const RESULTS: readonly (keyof NodePatch)[] = [
  'resultUrl',
  'resultUrls',
  'providerGeneration',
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
  const kept = without(node, ['generationStartTime', 'imageArrayConnections']);
  if (node.status !== 'loading' && node.status !== 'queued') return kept;
  return {
    ...without(kept, ['imageVariations', ...PROGRESS]),
    status: node.resultUrl ? 'success' : 'idle',
  };
}

const OFFSET = 20;

/** For a change that shall not touch the original: the copy starts anew with what is asked of it. */
export const duplicateNodeWithPatch = (
  node: WorkflowNode,
  id: string,
  patch: NodePatch,
): WorkflowNode => ({
  ...without({ ...structuredClone(resetGenerationState(node)), ...patch }, ['groupId']),
  id,
  x: node.x + OFFSET,
  y: node.y + OFFSET,
});

/** A copy beside its original, with the original's callout code for the document to derive from. */
export function duplicateNode(node: WorkflowNode, { withResults }: { withResults: boolean }) {
  const copy = structuredClone(withResults ? keepResults(node) : resetGenerationState(node));
  return {
    ...without(copy, ['groupId']),
    id: crypto.randomUUID(),
    x: node.x + OFFSET,
    y: node.y + OFFSET,
    ...(node.type === 'Text' && { textMode: 'editing' }),
  };
}
