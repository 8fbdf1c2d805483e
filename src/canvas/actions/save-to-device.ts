/*
 * Saves the media of the selected nodes to the device. Both actions come from one factory and
 * differ only in the flag that getDownloadItems receives.
 */
import { canvas } from '../../document/store.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { getDownloadItems } from '../download/download-items.ts';
import { saveMediaToDevice } from '../download/save-media.ts';
import type { CanvasAction } from './action.ts';

const itemsOf = (nodeIds: readonly string[], all: boolean) =>
  getDownloadItems(canvas.getNodes(nodeIds), all);

const saveToDevice = (id: string, label: string, all: boolean): CanvasAction => ({
  id,
  label,
  isAvailable: ({ nodeIds }) => itemsOf(nodeIds, all).length > 0,
  // The items are collected again here, so what is saved is what the nodes hold at this moment.
  run: ({ nodeIds }) => void showOutcome(saveMediaToDevice(itemsOf(nodeIds, all))),
});

/** Saves the result that each node shows. */
export const saveShown = saveToDevice('save-to-device', 'Save to Device', false);

/** Saves every picture of every node. */
export const saveAll = saveToDevice('save-all-to-device', 'All Items', true);
