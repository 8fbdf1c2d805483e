import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { report } from '../../analytics/report.ts';
import { findMotionControlModel } from '../../canvas/actions/motion-control.ts';
import { awaitPrompt } from '../../canvas/controls/prompt-cursor.ts';
import { moveClear } from '../../canvas/model/free-place.ts';
import { toCanvas } from '../../canvas/model/points.ts';
import { canvas } from '../../canvas/store.ts';
import { surfaceSize } from '../../canvas/surface/surface-element.ts';
import { revealNodes } from '../../canvas/view/focus.ts';
import { isMotionControlModel } from '../../generation/video-mode.ts';
import type { NodeLibraryEntry } from './entries.ts';
import { instantiateNodeLibraryRecipe } from './recipe-nodes.ts';

/** Puts the recipe in the middle of the view, where it can be worked on at once. */
export function placeRecipe(entry: NodeLibraryEntry) {
  const { width, height } = surfaceSize();
  const { nodes: others, viewport } = canvas.getState();
  const centre = toCanvas({ x: width / 2, y: height / 2 }, viewport);
  const recipe = instantiateNodeLibraryRecipe(entry, centre).map(withUsableModel);
  const nodes = moveAllClear(recipe, others);
  canvas.edit({ kind: 'add', nodes });
  canvas.select(nodes.map(({ id }) => id));
  if (nodes[0] && nodes.length === 1) awaitPrompt(nodes[0].id);
  revealNodes(nodes);
  for (const { type } of nodes) {
    report((analytics) => analytics.trackNodeCreated({ node_type: type }, { surface: 'desktop' }));
  }
}

/** Who has no access to a recipe's model may have it from another provider. */
function withUsableModel(node: WorkflowNode) {
  const model = isMotionControlModel(node.videoModel) && findMotionControlModel();
  return model ? { ...node, model, videoModel: model } : node;
}

/** The nodes where they were meant to stand, or together below whatever stands there already. */
function moveAllClear(nodes: readonly WorkflowNode[], others: readonly WorkflowNode[]) {
  const way = Math.max(...nodes.map((node) => moveClear(node, others).y - node.y));
  if (way <= 0) return nodes;
  const lower = nodes.map((node) => ({ ...node, y: node.y + way }));
  return moveAllClear(lower, others);
}
