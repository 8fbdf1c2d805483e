import { getConnectedInputs } from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import {
  buildSelectionModelPatch,
  getSelectionModelMenu,
  type SelectionModel,
} from '../selection/selection-models.ts';
import { canvas } from '../store.ts';

/** Gives every selected picture, or every selected clip, the same model. */
export function chooseSelectionModel(
  nodeIds: readonly string[],
  choice: SelectionModel,
  enabledModels: ReadonlySet<string>,
) {
  const index = indexNodes(canvas.getState().nodes);
  const nodes = nodeIds.flatMap((id) => index.get(id) ?? []);
  const isOffered = getSelectionModelMenu(nodes, enabledModels).some(
    ({ model }) => model === choice.model,
  );
  if (!isOffered) return;
  const patches = nodes.flatMap((node) => {
    const patch = buildSelectionModelPatch(node, choice, getConnectedInputs(node, index).length);
    return patch ? { id: node.id, ...patch } : [];
  });
  canvas.edit({ kind: 'patch-each', patches });
}
