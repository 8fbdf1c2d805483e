import type { AssetCategory } from '../../../shared/library-documents.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { callShell } from '../../backend/shell.ts';
import { parentsOf } from '../../document/inputs/connections.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { getNodeOutputs } from '../../document/results/node-media.ts';
import { wordsOfShown } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { loadReferenceAssets } from '../../workflow/reference-assets.ts';

/** The most pictures of one reference. */
export const MOST_IMAGES = 4;

export interface AssetForm {
  mode: 'create' | 'append';
  assetId?: string;
  name?: string;
  category: AssetCategory;
  specifics?: string;
}

/** Has a reference made from the node's picture and its prompt. An AI service draws it, which takes a while. */
export async function saveAsset(node: WorkflowNode, form: AssetForm) {
  const imageUrls = getNodeOutputs(node, { all: true }).slice(0, MOST_IMAGES);
  const index = canvas.getNodeIndex();
  const parents = parentsOf(node, index);
  const prompt = isDescribed(node, index) ? wordsOfShown(node) : '';
  const words = [
    { prompt },
    ...parents.filter(({ type }) => type === 'Text' || type === 'Style'),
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
 * Whether the node's prompt describes its picture. That of an uploaded picture is only its file name,
 * which would get into later prompts. An edited picture still shows what its original shows.
 */
function isDescribed(node: WorkflowNode, index: NodeIndex): boolean {
  if (!node.isUploadedAsset) return true;
  const [source] = parentsOf(node, index);
  return node.isEditedAsset === true && source !== undefined && isDescribed(source, index);
}
