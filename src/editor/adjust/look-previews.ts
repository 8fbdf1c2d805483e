import { useEffect } from 'react';
import {
  createDefaultImageEffectsState,
  IMAGE_FILTERS,
} from '../../../shared/image-edit-effects.ts';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { renderFilterThumbnails } from '../render/filter-thumbnails.ts';
import { adjustStateOf } from './adjust-state.ts';

/**
 * Draws a small preview of the picture for each look, one after the other, before the list of looks is
 * opened.
 */
export function useLookPreviews() {
  const adjust = adjustStateOf(useEditor());
  const imageUrl = useEdit((edit) => edit.imageUrl);
  // The main picture is drawn first.
  const isShown = useView(({ renderCount }) => renderCount > 0);
  useEffect(() => {
    if (!isShown) return;
    let isWanted = true;
    async function draw() {
      if (adjust.getState().previews.imageUrl !== imageUrl) {
        adjust.setState({ previews: { imageUrl, urls: {} } });
      }
      for (const { id } of IMAGE_FILTERS) {
        if (adjust.getState().previews.urls[id]) continue;
        const state = { ...createDefaultImageEffectsState(), activeFilter: id };
        const drawn = await renderFilterThumbnails(imageUrl, [{ id, state }]);
        if (!isWanted) return;
        const { urls } = adjust.getState().previews;
        adjust.setState({ previews: { imageUrl, urls: { ...urls, ...drawn } } });
      }
    }
    // A look whose preview fails is listed with the plain picture.
    draw().catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [adjust, imageUrl, isShown]);
}
