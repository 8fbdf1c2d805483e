/*
 * Brings a stored category of unknown type to one of the current names by an exact, case-sensitive
 * lookup, so 'scene' or undefined becomes 'Product'.
 */
import type { AssetCategory } from './library-documents.ts';

export const ASSET_CATEGORIES = [
  'Character',
  'Background',
  'Product',
  'Style',
  'Sound',
] as const satisfies readonly AssetCategory[];

const categories = new Map<unknown, AssetCategory>([
  ...ASSET_CATEGORIES.map((category) => [category, category] as const),
  // Categories of earlier versions, which stored assets may still have.
  ['Scene', 'Background'],
  ['Sound Effect', 'Sound'],
]);

export const normalizeAssetCategory = (category: unknown) => categories.get(category) ?? 'Product';
