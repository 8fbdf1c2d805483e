import type { AssetCategory } from '../../../shared/library-documents.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { callShell } from '../../backend/shell.ts';
import { parentsOf } from '../../document/connections.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeOutputs } from '../../document/node-media.ts';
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
  const parents = parentsOf(node, indexNodes(canvas.getState().nodes));
  const words = [
    node,
    ...parents.filter(({ type }) => type === 'Text' || type === 'Style'),
    ...(node.carouselSettings ?? []),
    ...(node.promptChips ?? []),
  ].map(({ prompt }) => prompt?.trim());
  await callShell('save-library-asset', {
    ...{ ...form, imageUrls, selectedImageUrl: imageUrls[0] },
    promptCandidates: [...new Set(words.filter(Boolean))],
    meta: { prompt: node.prompt, styleId: node.styleId },
  });
  await loadReferenceAssets();
}
