import { messageOf } from '../../../shared/failure.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { getNodeDownloadItems } from '../download/download-items.ts';
import { saveMediaToDevice } from '../download/save-media.ts';
import { canvas } from '../store.ts';
import type { CanvasAction } from './action.ts';

const itemsOf = (nodeIds: readonly string[], all: boolean) =>
  nodeIds.flatMap((id) => {
    const node = canvas.getNode(id);
    return node ? getNodeDownloadItems(node, all) : [];
  });

const saveToDevice = (id: string, label: string, all: boolean): CanvasAction => ({
  id,
  label,
  isAvailable: ({ nodeIds }) => itemsOf(nodeIds, all).length > 0,
  run: ({ nodeIds }) =>
    void saveMediaToDevice(itemsOf(nodeIds, all)).catch((error) => showAlert(messageOf(error))),
});

/** What each node shows. */
export const saveShown = saveToDevice('save-to-device', 'Save to Device', false);

/** Every picture of every node. */
export const saveAll = saveToDevice('save-all-to-device', 'All Items', true);
