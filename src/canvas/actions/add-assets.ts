/*
 * Offers the asset library as a canvas action without a shortcut.
 */
import { openAssetLibraryModal } from '../../ui/open-view.ts';
import type { CanvasAction } from './action.ts';

export const addAssets: CanvasAction = {
  id: 'add-assets',
  label: 'Add Assets',
  run: openAssetLibraryModal,
};
