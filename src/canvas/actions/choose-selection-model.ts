import { findRepair } from '../../document/changes/find-repair.ts';
import { getNodeOrder } from '../../document/changes/node-order.ts';
import { getConnectedInputs } from '../../document/inputs/connected-inputs.ts';
import { getNodeFeed } from '../../document/inputs/node-feed.ts';
import { canvas } from '../../document/store.ts';
import { describeReplacements } from '../../models/describe-replacements.ts';
import { rememberNodeModelSettings } from '../../models/model-settings.ts';
import {
  buildSelectionModelPatch,
  canChangeModel,
  getSelectionModelMenu,
  type SelectionModel,
  takesFeed,
} from '../../models/selection-models.ts';

/** The models with which all selected pictures, or all selected clips, can run. */
export function offerSelectionModels(
  nodeIds: readonly string[],
  enabledModels: ReadonlySet<string>,
) {
  const index = canvas.getNodeIndex();
  const nodes = nodeIds.flatMap((id) => index.get(id) ?? []);
  const fed = nodes.map((node) => ({ node, feed: getNodeFeed(node, index) }));
  return getSelectionModelMenu(nodes, enabledModels).filter((choice) =>
    fed.every(({ node, feed }) => !canChangeModel(node, choice.kind) || takesFeed(choice, feed)),
  );
}

/**
 * Gives every selected picture, or every selected clip, the same model, with the settings that it takes
 * for the inputs of each. Answers what has changed of them, if anything.
 */
export function chooseSelectionModel(
  nodeIds: readonly string[],
  choice: SelectionModel,
  enabledModels: ReadonlySet<string>,
) {
  const offered = offerSelectionModels(nodeIds, enabledModels);
  if (!offered.some(({ model }) => model === choice.model)) return undefined;
  const index = canvas.getNodeIndex();
  const patches = nodeIds.flatMap((id) => {
    const node = index.get(id);
    const inputCount = node ? getConnectedInputs(node, index).length : 0;
    const patch = node && buildSelectionModelPatch(node, choice, inputCount);
    if (!patch) return [];
    return { id, ...patch, ...findRepair({ ...node, ...patch }, index, enabledModels) };
  });
  canvas.edit({ kind: 'patch-each', patches });
  const chosen = canvas.getNode(patches[0]?.id ?? '');
  if (chosen) rememberNodeModelSettings(chosen);
  return describeChanges(
    patches.map(({ id }) => id),
    enabledModels,
  );
}

/** What the panels of these nodes say of settings that the model lacks. They aren't open now. */
function describeChanges(nodeIds: readonly string[], enabledModels: ReadonlySet<string>) {
  const index = canvas.getNodeIndex();
  const told = nodeIds.flatMap((id) => {
    const node = index.get(id);
    const order = node && getNodeOrder(node, index);
    return order ? describeReplacements(order, node.choice, enabledModels) || [] : [];
  });
  const [first, ...others] = new Set(told);
  return others.length === 0
    ? first
    : 'This model doesn’t take some of the chosen settings. Each card’s panel says what it uses instead.';
}
