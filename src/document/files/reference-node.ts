/*
 * Turns a library asset into a complete description of a reference, and such a description into a
 * card on the canvas. referenceNode reads the field names that describeReference writes, but
 * expects nothing of their values: it prepares the pictures and leaves the checking of every field
 * to readNodes.
 */
import { normalizeAssetCategory } from '../../../shared/asset-categories.ts';
import { type Fields, textOf } from '../../../shared/fields.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import type { NodeType, ReferenceKind, WorkflowNode } from '../../../shared/workflow-node.ts';
import { createNodeId } from '../node-id.ts';
import type { CanvasPoint } from '../places/points.ts';
import { readNodes } from './read-document.ts';

const TYPES: Record<ReferenceKind, NodeType> = {
  style: 'Style',
  character: 'Character',
  product: 'Product',
  background: 'Background',
};

/**
 * The kind of reference for a category; undefined for sounds, which can't be references for pictures.
 */
export function referenceKindForCategory(category: unknown): ReferenceKind | undefined {
  // The keys of TYPES are in lower case, so the category has to be as well before it is looked up.
  const kind = normalizeAssetCategory(category).toLowerCase();
  return kind in TYPES ? (kind as ReferenceKind) : undefined;
}

/** The reference with all fields, also those that were left out when it was stored. */
export function describeReference(asset: LibraryAsset) {
  // Without a styleId, the first six characters of the id serve as one: ab12cd34 gives AB12CD. The
  // referenceId in turn falls back to the styleId.
  const { id, name, url, prompt = '', specifics = '', imageUrls, faceIndex } = asset;
  const styleId = asset.styleId || id.slice(0, 6).toUpperCase();
  const { referenceSpec, referenceVersion, sourcePrompt } = asset;
  return {
    id,
    name,
    url,
    prompt,
    specifics,
    category: normalizeAssetCategory(asset.category),
    styleId,
    imageUrls,
    faceIndex,
    referenceId: textOf(asset.referenceId) || styleId,
    referenceKind: referenceKindForCategory(asset.category),
    referenceSpec,
    referenceVersion,
    sourcePrompt,
  };
}

/** Creates a card from the description of a reference, which may come from anybody. */
export function referenceNode(asset: Fields, { x, y }: CanvasPoint): WorkflowNode | undefined {
  const images = Array.isArray(asset.imageUrls) ? asset.imageUrls.map(textOf).filter(Boolean) : [];
  const urls = images.length > 0 ? images : [textOf(asset.url)].filter(Boolean);
  // With three pictures, a faceIndex of 7 becomes 2, and one that is no number becomes 0. The
  // inner maximum keeps the index at 0 instead of -1 when there is no picture.
  const face = Math.min(Math.max(Number(asset.faceIndex) || 0, 0), Math.max(urls.length - 1, 0));
  // An unknown kind gives a Style card, and readNodes then drops the unreadable referenceKind. The
  // list and its index are set only for several pictures.
  const [node] = readNodes([
    {
      id: createNodeId(),
      type: TYPES[asset.referenceKind as ReferenceKind] ?? 'Style',
      x,
      y,
      prompt: asset.prompt,
      title: asset.name,
      status: 'success',
      model: '',
      aspectRatio: '1:1',
      resolution: 'Auto',
      parentIds: [],
      resultUrl: urls[face],
      ...(urls.length > 1 && { resultUrls: urls, carouselIndex: face }),
      styleId: asset.styleId,
      referenceAssetId: asset.id,
      referenceKind: asset.referenceKind,
      referenceId: asset.referenceId || asset.styleId,
      referenceSpec: asset.referenceSpec,
      referenceVersion: asset.referenceVersion,
      referenceSourcePrompt: asset.sourcePrompt,
    },
  ]);
  return node;
}
