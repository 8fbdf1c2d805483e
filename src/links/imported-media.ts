/*
 * Builds nodes from the result of a link download and works out the changes that put them in place
 * of the link. The two steps are separate: `createImportedNodes` is asynchronous because pictures
 * have to be measured, while `replaceLink` computes its answer at once from the nodes it is given.
 * Neither edits the canvas; the caller has to apply the returned changes.
 */
import type { LinkImportResult } from '../../shared/link-downloads.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { CanvasChange, CanvasDocument } from '../document/document.ts';
import { getNodeWidth } from '../document/places/node-size.ts';
import { placeAfter } from '../document/places/place-nodes.ts';
import { measurePicture } from '../generation/measure-results.ts';
import { createUploadedNode } from '../generation/uploaded-nodes.ts';

/** The nodes for downloaded media: one for all pictures together, and one for each clip or sound. */
export async function createImportedNodes(
  { url, urls = [url], mediaType, mimeType }: LinkImportResult,
  name: string,
): Promise<WorkflowNode[]> {
  const create = (resultUrl: string) => {
    const medium = { resultUrl, name, mimeType, x: 0, y: 0 };
    return createUploadedNode(mediaType, medium);
  };
  if (mediaType !== 'image') return Promise.all(urls.map(create));
  const first = await create(url);
  if (urls.length < 2) return [first];
  const ratios = await Promise.all(urls.map(measurePicture));
  // A picture that can't be measured counts as 16/9, so that the ratios still match `urls` index
  // by index.
  const resultAspectRatios = ratios.map((ratio) => ratio ?? '16/9');
  return [{ ...first, resultUrls: urls, carouselIndex: 0, resultAspectRatios }];
}

const SPACE_BETWEEN = 24;

/** The changes that replace the link by the first node and place the others beside it. */
export function replaceLink(
  id: string,
  [first, ...others]: readonly WorkflowNode[],
  { nodes }: Pick<CanvasDocument, 'nodes'>,
): readonly CanvasChange[] {
  const link = nodes.find((node) => node.id === id && node.type === 'Link');
  // The link may have been deleted or turned into another type during the download. Then there is
  // nothing to change.
  if (!link || !first) return [];
  const { x, y, parentIds, groupId, customWidth, calloutCode } = link;
  // Spread after `first`, so the link's id and place win over those of the new node.
  const kept = { id, x, y, parentIds, groupId, customWidth, calloutCode };
  const there = nodes.map((node) => (node === link ? { ...first, ...kept } : node));
  let left = 0;
  const row = others.map((node) => {
    const placed = { ...node, x: left, y };
    // Two nodes 300 wide get x 0 and 324.
    left += getNodeWidth(node) + SPACE_BETWEEN;
    return placed;
  });
  const gap = SPACE_BETWEEN;
  // Gets `there`, not `nodes`, so that the row is placed around the imported node and not the
  // link.
  const added = row.length > 0 ? placeAfter(row, there, { ...first, ...kept }, { gap }) : [];
  return [
    { kind: 'replace', nodes: there },
    { kind: 'add', nodes: added },
  ];
}
