import { isMotionControlModel } from '../../../shared/models/video-mode.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { report } from '../../analytics/report.ts';
import { findMotionControlModel } from '../../canvas/actions/motion-control.ts';
import { requestPromptFocus } from '../../canvas/focus/prompt-cursor.ts';
import { inFreeSight, putOnCanvas } from '../../canvas/view/put-on-canvas.ts';
import { withRepairedSettings } from '../../document/changes/find-repair.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { forgetUsualModel } from '../../models/start-model.ts';
import type { NodeLibraryEntry } from './entries.ts';
import { instantiateNodeLibraryRecipe } from './recipe-nodes.ts';

/** Adds the recipe's nodes in free room that is in sight, and selects them. */
export function placeRecipe(entry: NodeLibraryEntry) {
  const recipe = instantiateNodeLibraryRecipe(entry, { x: 0, y: 0 }).map(withUsableModel);
  const index = indexNodes(recipe);
  const active = getActiveModelIds();
  // The usual model may not take what the recipe connects.
  const ready = recipe.map((node) => forgetUsualModel(withRepairedSettings(node, index, active)));
  const nodes = inFreeSight(ready);
  putOnCanvas({ kind: 'add', nodes });
  if (nodes[0] && nodes.length === 1) requestPromptFocus(nodes[0].id);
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
