/*
 * Saves the group that the selected nodes have in common as a blueprint and shows how that went.
 * The group is looked up anew when the action runs, and nothing happens if it is gone by then.
 */
import type { WorkflowGroup } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getCommonGroup } from '../../document/places/groups.ts';
import { canvas } from '../../document/store.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { saveBlueprint } from '../../workflow/blueprints.ts';
import type { CanvasAction } from './action.ts';

const groupOf = (nodeIds: readonly string[]) => {
  const { groups, nodes } = canvas.getState();
  return getCommonGroup(nodeIds, groups, indexNodes(nodes));
};

/** Saves a group as a blueprint, which can be placed on any canvas. */
export const saveGroupAsBlueprint: CanvasAction = {
  id: 'save-blueprint',
  label: 'Save Blueprint',
  isAvailable: ({ nodeIds }) => groupOf(nodeIds) !== undefined,
  run({ nodeIds }) {
    const group = groupOf(nodeIds);
    if (group) showOutcome(save(group));
  },
};

async function save(group: WorkflowGroup) {
  const saved = await saveBlueprint(group, canvas.getState().nodes);
  // An empty answer means that saving failed. Throwing turns it into a rejected promise, so
  // showOutcome doesn't receive the sentence about success.
  if (!saved) throw new Error('Blueprint save failed. Check the server console for details.');
  return `“${saved.name}” is among your blueprints now.`;
}
