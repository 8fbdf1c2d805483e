import { canvas } from '../../document/store.ts';
import { rememberModelSettings } from '../../models/model-memory.ts';
import { getNodeModelId, type ModelSettings } from '../../models/model-settings.ts';

/** Sets how a node generates; the next new node of its model starts the same way. */
export function changeSettings(id: string, patch: ModelSettings) {
  const node = canvas.getNode(id);
  if (!node) return;
  canvas.edit({ kind: 'patch', id, patch });
  rememberModelSettings(getNodeModelId(node), patch);
}
