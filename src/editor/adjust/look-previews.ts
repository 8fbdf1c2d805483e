import { useEffect } from 'react';
import {
  createDefaultImageEffectsState,
  IMAGE_FILTERS,
} from '../../../shared/image-edit-effects.ts';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { renderFilterThumbnails } from '../render/filter-thumbnails.ts';
import { adjustStateOf } from './adjust-state.ts';

/** Draws what each look makes of the picture, one by one, before anybody asks for them. */
export function useLookPreviews() {
  const adjust = adjustStateOf(useEditor());
  const imageUrl = useEdit((edit) => edit.imageUrl);
  // What is seen large comes first.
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
    // What can't be drawn is seen without its look.
    draw().catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [adjust, imageUrl, isShown]);
}
