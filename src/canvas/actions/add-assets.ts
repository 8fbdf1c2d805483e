import { openAssetLibrary } from '../../document/open-view.ts';
import type { CanvasAction } from './action.ts';

export const addAssets: CanvasAction = {
  id: 'add-assets',
  label: 'Add Assets',
  run: openAssetLibrary,
};
