import { clampIndex } from '../../../shared/clamp.ts';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, filledTextOf, textOf } from '../../../shared/fields.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { changeLibraryAsset, requireLibraryAsset } from '../library/library-store.ts';
import { copySourceIntoAssetDir } from './asset-pictures.ts';

/**
 * Puts a picture, unchanged, in the place of one of the asset's, and makes it the main one. The file of the
 * old one stays, since cards of any project may show it.
 */
export async function replaceAssetPicture(
  libraryAssetsDir: string,
  assetId: string,
  { sourceImageUrl, faceIndex, ...request }: Fields,
): Promise<LibraryAsset> {
  const folder = { libraryAssetsDir };
  const asset = requireLibraryAsset(folder, assetId);
  const source = filledTextOf(sourceImageUrl);
  if (!source || typeof faceIndex !== 'number') {
    throw new Failure('Missing required fields', { statusCode: 400 });
  }
  const slotIn = ({ imageUrls }: LibraryAsset) =>
    clampIndex(Math.trunc(faceIndex), imageUrls.length);
  const url = await copySourceIntoAssetDir(libraryAssetsDir, asset, slotIn(asset), source);
  return changeLibraryAsset(folder, assetId, (current) => {
    const slot = slotIn(current);
    const imageUrls = [...current.imageUrls];
    imageUrls.splice(slot, 1, url);
    return {
      imageUrls,
      faceIndex: slot,
      prompt: typeof request.prompt === 'string' ? textOf(request.prompt) : current.prompt,
      specifics: filledTextOf(request.specifics) ?? current.specifics,
    };
  });
}
