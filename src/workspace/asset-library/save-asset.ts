import type { AssetCategory } from '../../../shared/library-documents.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { callShell } from '../../backend/shell.ts';
import { parentsOf } from '../../document/inputs/connections.ts';
import { indexNodes, type NodeIndex } from '../../document/node-index.ts';
import { getNodeOutputs } from '../../document/results/node-media.ts';
import { canvas } from '../../document/store.ts';
import { loadReferenceAssets } from '../../workflow/reference-assets.ts';

const MOST_IMAGES = 4;

export interface AssetForm {
  mode: 'create' | 'append';
  assetId?: string;
  name?: string;
  category: AssetCategory;
  specifics?: string;
}

/** Has the picture on show made into a reference; takes as long as an AI service needs for it. */
export async function saveAsset(node: WorkflowNode, form: AssetForm) {
  const imageUrls = getNodeOutputs(node, { all: true }).slice(0, MOST_IMAGES);
  const index = indexNodes(canvas.getState().nodes);
  const parents = parentsOf(node, index);
  const prompt = isDescribed(node, index) ? node.prompt : '';
  const words = [
    { prompt },
    ...parents.filter(({ type }) => type === 'Text' || type === 'Style'),
    ...(node.carouselSettings ?? []),
    ...(node.promptChips ?? []),
  ].map(({ prompt }) => prompt?.trim());
  await callShell('save-library-asset', {
    ...form,
    imageUrls,
    selectedImageUrl: imageUrls[0],
    promptCandidates: [...new Set(words.filter(Boolean))],
    meta: { prompt, styleId: node.styleId },
  });
  await loadReferenceAssets();
}

/**
 * What was brought along bears the name of its file, which would go into all that is made with the
 * reference. An edited picture speaks of the same as the one that it comes from.
 */
function isDescribed(node: WorkflowNode, index: NodeIndex): boolean {
  if (!node.isUploadedAsset) return true;
  const [source] = parentsOf(node, index);
  return node.isEditedAsset === true && source !== undefined && isDescribed(source, index);
}
