/*
 * Runs a change to the canvas and compares the nodes before and after it, to tell the person which
 * ones lost an input. Nodes that findLostInputs reports only afterwards get one sentence, nodes it
 * doesn't report but whose parent list has shrunk get another, and both share a single note. What
 * showNote gives back is kept between calls and run after the next change, even when that one has
 * nothing to tell.
 */
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { findLostInputs } from '../../document/inputs/lost-inputs.ts';
import { indexNodes } from '../../document/node-index.ts';
import { canvas } from '../../document/store.ts';
import { quoteTitle } from '../../queue/queue-waits.ts';
import { showNote } from '../../ui/alerts.tsx';

let takeBack = () => {};

/** Makes a change, then tells the person which nodes have lost an input by it. */
export function announceLostInputs(change: () => void) {
  const before = canvas.getState().nodes;
  change();
  takeBack();
  const { nodes } = canvas.getState();
  const [had, lost] = [findLostInputs(before), findLostInputs(nodes)];
  // A node that was already reported before the change isn't announced again.
  const losers = nodes.filter(({ id }) => lost.has(id) && !had.has(id));
  const known = indexNodes(before);
  // A node that the change itself has added counts as having had no parents, so it can't appear
  // here.
  const hasFewer = ({ id, parentIds }: WorkflowNode) =>
    parentIds.length < (known.get(id)?.parentIds.length ?? 0);
  const sharers = nodes.filter((node) => !lost.has(node.id) && hasFewer(node));
  const told = [
    losers.length > 0 &&
      `No longer an input of ${nameAll(losers)}, which used another of these pictures. Leaf back to connect it again.`,
    sharers.length > 0 &&
      `${nameAll(sharers)} used several of these pictures. Only the one that is shown is still an input.`,
  ].filter(Boolean);
  if (told.length > 0) takeBack = showNote(told.join(' '));
}

function nameAll(nodes: readonly WorkflowNode[]) {
  const [first, second] = nodes.map(quoteTitle);
  // Three nodes read as the first title “and 2 others”.
  if (nodes.length > 2) return `${first} and ${nodes.length - 1} others`;
  return second ? `${first} and ${second}` : first;
}
