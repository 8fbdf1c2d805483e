import { messageOf } from '../../../shared/failure.ts';
import { forThisAccount } from '../../backend/kept-for-account.ts';
import { canvas } from '../../document/store.ts';
import { showAlert, showNote } from '../../ui/alerts.tsx';
import { getDownloadItems } from '../download/download-items.ts';
import { saveMediaToDevice } from '../download/save-media.ts';
import type { CanvasAction } from './action.ts';

const itemsOf = (nodeIds: readonly string[], all: boolean) =>
  getDownloadItems(
    nodeIds.flatMap((id) => canvas.getNode(id) ?? []),
    all,
  );

async function save(nodeIds: readonly string[], all: boolean) {
  const [note, alert] = [forThisAccount(showNote), forThisAccount(showAlert)];
  try {
    const saved = await saveMediaToDevice(itemsOf(nodeIds, all));
    if (saved) note(saved);
  } catch (error) {
    alert(messageOf(error));
  }
}

const saveToDevice = (id: string, label: string, all: boolean): CanvasAction => ({
  id,
  label,
  isAvailable: ({ nodeIds }) => itemsOf(nodeIds, all).length > 0,
  run: ({ nodeIds }) => void save(nodeIds, all),
});

/** Saves the result that each node shows. */
export const saveShown = saveToDevice('save-to-device', 'Save to Device', false);

/** Saves every picture of every node. */
export const saveAll = saveToDevice('save-all-to-device', 'All Items', true);
