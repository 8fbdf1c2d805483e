import { rememberLastModelForType, rememberModelSettings } from '../../generation/model-memory.ts';
import { getNodeModelId, pickModelSettings } from '../../generation/model-settings.ts';
import { buildModelPatch } from '../controls/model-patch.ts';
import { getConnectedInputs } from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import { canvas } from '../store.ts';

interface Options {
  /** The model before it can't be used here any more: no choice of the person, nothing to undo. */
  isRepair?: boolean;
}

/** Gives a picture or a clip another model. */
export function chooseModel(id: string, modelId: string, { isRepair = false }: Options = {}) {
  const before = canvas.getNode(id);
  if (!before) return;
  const inputCount = getConnectedInputs(before, indexNodes(canvas.getState().nodes)).length;
  const change = {
    kind: 'patch',
    id,
    patch: buildModelPatch(before, modelId, inputCount),
  } as const;
  if (isRepair) canvas.mend(change);
  else canvas.edit(change);
  const node = canvas.getNode(id) ?? before;
  rememberLastModelForType(node.type, getNodeModelId(node));
  rememberModelSettings(getNodeModelId(node), pickModelSettings(node));
}
