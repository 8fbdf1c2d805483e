import type { ModelSettings } from '../../../shared/generation-settings.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { canvas } from '../../document/store.ts';
import { rememberModelSettings } from '../../models/model-memory.ts';

/** Changes a node's generation settings. The next new node of the same model starts with them. */
export function changeSettings(id: string, patch: ModelSettings) {
  const node = canvas.getNode(id);
  if (!node) return;
  canvas.edit({ kind: 'patch', id, patch });
  rememberModelSettings(getNodeModelId(node), patch);
}
