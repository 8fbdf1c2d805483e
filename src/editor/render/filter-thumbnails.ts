/*
 * Draws one PNG per entry in the shared effects worker, one after another, and returns them as
 * data URLs keyed by id; a single failure rejects the whole call.
 */
import {
  getImageEffectsUniforms,
  type ImageEffectsState,
} from '../../../shared/image-edit-effects.ts';
import { FULL_CROP_RECT } from '../model/crop-rect.ts';
import { toDataUrl } from '../model/edit-image.ts';
import { openPicture, renderPng } from './effects.ts';

/** Small square previews of the picture with each of these effects. */
export async function renderFilterThumbnails<Id extends string>(
  imageUrl: string,
  entries: readonly { id: Id; state: ImageEffectsState }[],
  side = 88,
) {
  // Opened once, so all entries use the same picture even if another is opened meanwhile.
  const picture = await openPicture(imageUrl);
  const size = { width: side, height: side };
  // Stays empty without entries; a repeated id keeps its last thumbnail.
  const thumbnails: Partial<Record<Id, string>> = {};
  const composition = { size, transform: {}, radius: 0 };
  for (const { id, state } of entries) {
    const values = getImageEffectsUniforms(state);
    const file = await renderPng({
      picture,
      part: FULL_CROP_RECT,
      size,
      shownSize: size,
      values,
      composition,
    });
    thumbnails[id] = await toDataUrl(file);
  }
  return thumbnails;
}
