/*
 * Makes a clean picture of an asset and stores it in the library, as a new asset or as a further
 * picture of an existing one. A request is checked first, then the prompt is distilled, the
 * picture is paid for and its file written, and last the list of assets is changed. The paid
 * picture is remembered until that last step has succeeded, so a repeated request after a failure
 * can use it again. Identical requests that overlap share one promise.
 */
import { randomUUID } from 'node:crypto';
import { normalizeAssetCategory } from '../../../shared/asset-categories.ts';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { joinSentences } from '../../../shared/failure-text.ts';
import { type Fields, fieldsOf, filledTextOf, listOf } from '../../../shared/fields.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { withoutTimeStamp } from '../../../shared/library-url.ts';
import { toDataUrl } from '../../../shared/managed-media/data-urls.ts';
import { withFolderLock } from '../../utils/files.ts';
import { type MediaFolders, saveAssetHistoryItem } from '../library/asset-history-store.ts';
import { randomToken } from '../library/library-paths.ts';
import {
  changeLibraryAsset,
  deleteOwnedAssetFile,
  loadLibraryAssets,
  requireLibraryAsset,
  sanitizeAssetEntry,
  saveLibraryAssets,
} from '../library/library-store.ts';
import { saveGeneratedAssetBuffer } from './asset-pictures.ts';
import { distillAssetPrompt } from './distilled-prompt.ts';
import { generateIsolatedAssetImage } from './isolated-picture.ts';
import { payForPicture } from './paid-picture.ts';

/**
 * Checked before a picture is ordered and again when it is added, as the asset can fill up in
 * between.
 */
export const MAX_ASSET_IMAGES = 4;

const generateStyleId = () => randomToken(6).toUpperCase();

/** The assets that are being made, by their requests. */
const underWay = new Map<string, Promise<LibraryAsset>>();

/**
 * Generates a clean picture of an asset, and saves it as a new asset or as another picture of an
 * existing one. The same request gets the same asset while that is being made.
 */
export function saveReferenceAsset(folders: LibraryFolders, request: Fields, apiKey: string) {
  // The key is the text of the request, so the same fields in another order count as a different
  // request. The API key is not part of it.
  const wish = JSON.stringify([folders.libraryAssetsDir, request]);
  // The entry is removed after a failure too, so the next try starts anew and doesn't get the old
  // error. `finally` runs later than the `set` below, even if the request is refused at once.
  const making =
    underWay.get(wish) ?? makeAsset(folders, request, apiKey).finally(() => underWay.delete(wish));
  underWay.set(wish, making);
  return making;
}

async function makeAsset(
  folders: LibraryFolders,
  request: Fields,
  apiKey: string,
): Promise<LibraryAsset> {
  const { libraryAssetsDir } = folders;
  const { selectedImageUrl, imageUrls, sourceUrl } = request;
  const candidates = [selectedImageUrl, ...listOf(imageUrls), sourceUrl];
  // The first filled address wins: with a blank selected picture and the list "/a.png", "/b.png",
  // the source is "/a.png".
  const source = candidates.map(filledTextOf).find(Boolean);
  const name = filledTextOf(request.name);
  const isAppend = request.mode === 'append';
  if (!source || !(name || isAppend)) {
    throw new Failure('Missing required fields', { statusCode: 400 });
  }
  if (!apiKey) throw new Failure('Gemini API key not configured for asset isolation');
  requireReadableList(libraryAssetsDir);
  const order = { ...folders, request, source, apiKey };
  // The check above has already refused a new asset without a name, so the name is present here.
  return isAppend ? appendPicture(order) : createAsset(order, name!);
}

/** Without its list no picture can be kept, so none is ordered. */
function requireReadableList(libraryAssetsDir: string) {
  try {
    loadLibraryAssets({ libraryAssetsDir });
  } catch (cause) {
    throw new Failure(
      'The list of your assets is damaged, so nothing was ordered. Put a backup of assets.json in its place, or delete it.',
      { code: 'DAMAGED_FILE', cause },
    );
  }
}

export interface LibraryFolders extends MediaFolders {
  libraryAssetsDir: string;
}

interface AssetOrder extends LibraryFolders {
  request: Fields;
  /**
   * The address that was chosen from the request's candidates.
   */
  source: string;
  apiKey: string;
}

async function createAsset(order: AssetOrder, name: string) {
  const { libraryAssetsDir, request } = order;
  const { styleId } = fieldsOf(request.meta);
  const category = normalizeAssetCategory(request.category);
  const now = new Date().toISOString();
  // The id is new on each try and is not part of what identifies the paid picture. A second try
  // after a failure therefore still finds the picture of the first.
  const asset = { id: randomUUID(), name, category };
  const specifics = filledTextOf(request.specifics);
  const { url, prompt, forget } = await makePicture(order, asset, 0, specifics);
  const created = sanitizeAssetEntry({
    ...asset,
    url,
    imageUrls: [url],
    faceIndex: 0,
    type: 'image',
    prompt,
    specifics,
    styleId: filledTextOf(styleId) ?? (category === 'Style' ? generateStyleId() : undefined),
    createdAt: now,
    updatedAt: now,
  });
  // The list is read only now, under the lock, since making the picture takes long. A list read
  // earlier would overwrite assets that were saved meanwhile.
  withFolderLock(libraryAssetsDir, () => {
    const assets = loadLibraryAssets({ libraryAssetsDir });
    saveLibraryAssets({ libraryAssetsDir, assets: [...assets, created] });
  });
  // Must come after saving the list. If saving throws, the paid picture stays on record for the
  // next try.
  forget();
  return created;
}

async function appendPicture(order: AssetOrder) {
  const { libraryAssetsDir, request } = order;
  // A full or unknown asset is refused here, before anything is paid.
  const asset = requireRoom(requireLibraryAsset({ libraryAssetsDir }, request.assetId));
  const specifics = filledTextOf(request.specifics) ?? asset.specifics;
  const slot = asset.imageUrls.length;
  // The asset's present prompt goes first among the candidates, so it is also the fallback if the
  // distillation fails.
  const made = await makePicture(order, asset, slot, specifics, [asset.prompt]);
  try {
    // Read the asset again, since it may have changed while the picture was generated.
    const changed = changeLibraryAsset({ libraryAssetsDir }, request.assetId, (current) => {
      // With three pictures in the list, the new one becomes the fourth and gets the index 3 as
      // the main picture. If the list is full by now, `requireRoom` throws and the asset stays
      // unchanged.
      const imageUrls = [...requireRoom(current).imageUrls, made.url];
      return { imageUrls, faceIndex: imageUrls.length - 1, prompt: made.prompt, specifics };
    });
    made.forget();
    return changed;
  } catch (error) {
    const { statusCode = 0 } = error as Failure;
    // The asset was deleted or filled meanwhile. After any other error, the next try finds the picture.
    if (statusCode !== 400 && statusCode !== 404) throw error;
    // Trying again can't help in these cases, so the paid picture is kept in the history. The
    // error is still thrown, with the same status and a hint where to look.
    await moveToHistory(order, made);
    const message = joinSentences(messageOf(error), 'You find the new picture in the history.');
    throw new Failure(message, { statusCode, cause: error });
  }
}

async function moveToHistory(order: AssetOrder, made: Awaited<ReturnType<typeof makePicture>>) {
  const data = toDataUrl(made.picture, 'image/png');
  // The order of these steps protects the picture: if the history can't be saved, neither the
  // asset's file nor the record of the payment is removed.
  await saveAssetHistoryItem({ ...order, type: 'images', data, prompt: made.prompt, isPaid: true });
  deleteOwnedAssetFile(order.libraryAssetsDir, made.url);
  made.forget();
}

/**
 * Distills the prompt, gets the picture and writes its file. It leaves `forget` to the caller, who
 * must call it once the picture is listed somewhere.
 */
async function makePicture(
  { libraryAssetsDir, request, source: sourceImageUrl, apiKey }: AssetOrder,
  asset: Pick<LibraryAsset, 'id' | 'name' | 'category'>,
  slot: number,
  specifics?: string,
  knownPrompts: unknown[] = [],
) {
  const { category } = asset;
  const prompts = [...listOf(request.promptCandidates), fieldsOf(request.meta).prompt];
  const candidates = [...knownPrompts, ...prompts];
  const prompt = await distillAssetPrompt(category, candidates, sourceImageUrl, specifics);
  // The distilled prompt is left out of `wish`, since Gemini may word it differently on the next
  // try. The request would then look new and be paid again. For the same reason the time stamp is
  // removed from the source's address.
  const { picture, forget } = await payForPicture({
    libraryAssetsDir,
    wish: [category, withoutTimeStamp(sourceImageUrl), specifics, prompts, request.assetId, slot],
    order: () =>
      generateIsolatedAssetImage({
        category,
        sourceImageUrl,
        distilledPrompt: prompt,
        specifics,
        apiKey,
      }),
  });
  // A repeated try writes the remembered picture to a new file with a new name.
  const url = await saveGeneratedAssetBuffer(libraryAssetsDir, asset, slot, picture);
  return { prompt, url, picture, forget };
}

/**
 * Returns the asset itself, so the check can be wrapped around an expression. Three pictures pass,
 * four throw.
 */
function requireRoom(asset: LibraryAsset) {
  if (asset.imageUrls.length < MAX_ASSET_IMAGES) return asset;
  const message = `Asset already has the maximum of ${MAX_ASSET_IMAGES} images`;
  throw new Failure(message, { statusCode: 400 });
}
