import { findRepair } from '../../document/changes/find-repair.ts';
import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import { canvas } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { chooseModelFor, rememberNodeModelSettings } from '../../models/model-settings.ts';

/** Gives a picture or a clip another model, with the settings that it takes for the inputs. */
export function chooseModel(id: string, modelId: string) {
  const before = canvas.getNode(id);
  if (!before) return;
  // Whoever goes back to the earlier model finds it as it was.
  rememberNodeModelSettings(before);
  const index = canvas.getNodeIndex();
  const inputCount = getConnectedInputs(before, index).length;
  const patch = chooseModelFor(before, modelId, inputCount);
  // Of a card that is being generated, this is for the next order.
  const next = { ...before, ...patch, status: 'idle' } as const;
  const repair = findRepair(next, index, getActiveModelIds());
  canvas.edit({ kind: 'patch', id, patch: { ...patch, ...repair } });
  rememberNodeModelSettings(canvas.getNode(id) ?? before);
}
