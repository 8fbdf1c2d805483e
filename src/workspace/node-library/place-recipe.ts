import { isMotionControlModel } from '../../../shared/models/video-mode.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { report } from '../../analytics/report.ts';
import { findMotionControlModel } from '../../canvas/actions/motion-control.ts';
import { requestPromptFocus } from '../../canvas/focus/prompt-cursor.ts';
import { surfaceSize } from '../../canvas/surface/surface-element.ts';
import { revealNodes } from '../../canvas/view/focus.ts';
import { withRepairedSettings } from '../../document/changes/find-repair.ts';
import { indexNodes } from '../../document/node-index.ts';
import { moveAllClear } from '../../document/places/free-place.ts';
import { toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { forgetUsualModel } from '../../models/start-model.ts';
import type { NodeLibraryEntry } from './entries.ts';
import { instantiateNodeLibraryRecipe } from './recipe-nodes.ts';

/** Adds the recipe's nodes in the middle of the view and selects them. */
export function placeRecipe(entry: NodeLibraryEntry) {
  const { width, height } = surfaceSize();
  const { nodes: others, viewport } = canvas.getState();
  const centre = toCanvas({ x: width / 2, y: height / 2 }, viewport);
  const recipe = instantiateNodeLibraryRecipe(entry, centre).map(withUsableModel);
  const index = indexNodes(recipe);
  const active = getActiveModelIds();
  // The usual model may not take what the recipe connects.
  const ready = recipe.map((node) => forgetUsualModel(withRepairedSettings(node, index, active)));
  const nodes = moveAllClear(ready, others);
  canvas.edit({ kind: 'add', nodes });
  canvas.select(nodes.map(({ id }) => id));
  if (nodes[0] && nodes.length === 1) requestPromptFocus(nodes[0].id);
  revealNodes(nodes);
  for (const { type } of nodes) {
    report((analytics) => analytics.trackNodeCreated({ node_type: type }, { surface: 'desktop' }));
  }
}

/**
 * Whether the recipe's model is available. Only one recipe names a model that needs a provider's key.
 */
export const canRunRecipe = ({ nodes }: NodeLibraryEntry) =>
  nodes.every(({ settings }) => !isMotionControlModel(settings?.videoModel)) ||
  findMotionControlModel() !== undefined;

/**
 * Uses the same kind of model from another provider, if the account has no access to the recipe's own.
 */
function withUsableModel(node: WorkflowNode) {
  const model = isMotionControlModel(node.videoModel) && findMotionControlModel();
  return model ? { ...node, model, videoModel: model } : node;
}
