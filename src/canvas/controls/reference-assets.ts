import { textOf } from '../../../shared/fields.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { connectedReferenceNodes } from './connected-names.ts';
import type { MentionCandidate } from './mentions.ts';

type PromptChip = NonNullable<WorkflowNode['promptChips']>[number];

/**
 * The references that "/" offers. One without a description would add nothing to the prompt, and its
 * picture is only sent from a connected card.
 */
export const listMentions = (assets: readonly LibraryAsset[]) =>
  assets.filter(({ category, prompt }) => category !== 'Sound' && prompt?.trim()).map(mentionAsset);

/** A reference from the library as a choice for "/". Its description is added to the prompt as a chip. */
export function mentionAsset(asset: LibraryAsset): MentionCandidate {
  const { id, name, category, url, prompt = '', styleId } = asset;
  const chip: PromptChip = {
    id: crypto.randomUUID(),
    assetId: id,
    name,
    thumbnailUrl: url,
    prompt,
    source: 'slash',
    styleId,
    referenceId: textOf(asset.referenceId) || styleId || id.slice(0, 6).toUpperCase(),
    referenceKind: textOf(asset.referenceKind) || category.toLowerCase(),
  };
  return { id, name, category, url, words: '', chip };
}

/** The node's chips with this one added, unless the node already has the same reference. */
export function withChip(node: WorkflowNode, chip: PromptChip): PromptChip[] {
  const chips = node.promptChips ?? [];
  const connected = connectedReferenceNodes(node, canvas.getNodeIndex());
  const isKnown =
    chips.some(({ assetId }) => assetId === chip.assetId) ||
    connected.some(
      (reference) => (reference.referenceId || reference.styleId) === chip.referenceId,
    );
  return isKnown ? chips : [...chips, chip];
}
