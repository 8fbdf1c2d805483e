import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import { indexNodes } from '../../document/node-index.ts';
import { canvas } from '../../document/store.ts';
import { chooseModelFor, rememberChoices } from '../../models/model-settings.ts';

/** Gives a picture or a clip another model. */
export function chooseModel(id: string, modelId: string) {
  const before = canvas.getNode(id);
  if (!before) return;
  // Whoever goes back to the earlier model finds it as it was.
  rememberChoices(before);
  const inputCount = getConnectedInputs(before, indexNodes(canvas.getState().nodes)).length;
  canvas.edit({ kind: 'patch', id, patch: chooseModelFor(before, modelId, inputCount) });
  rememberChoices(canvas.getNode(id) ?? before);
}
