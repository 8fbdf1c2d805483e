import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { applyChanges, type CanvasDocument } from '../document/document.ts';
import { readDocument } from '../document/files/read-document.ts';
import { breakCircles } from '../document/inputs/break-circles.ts';
import { fillCalloutCodes } from '../document/inputs/callouts.ts';
import { indexNodes } from '../document/node-index.ts';
import { dropSmallGroups } from '../document/places/groups.ts';
import { findOtherChanges, isOnlyArranged, isSame } from './join-nodes.ts';
import { writeProject } from './project-file.ts';

/**
 * The canvas with the changes that two tabs have made to the same saved state. Undefined if both have
 * changed the same thing in different ways.
 */
export function joinChanges(
  saved: CanvasDocument,
  mine: CanvasDocument,
  theirs: CanvasDocument,
): CanvasDocument | undefined {
  // In the form in which the other version was read, so that all three can be compared.
  const before = readDocument(writeProject(saved));
  const own = readDocument(writeProject(mine));
  const nodeOf = ({ nodes }: CanvasDocument, id: string) => indexNodes(nodes).get(id);
  const deleted: string[] = [];
  let isJoined = true;

  function choose<Part>(earlier: Part, here: Part, there: Part): Part {
    if (isSame(earlier, here)) return there;
    if (!isSame(earlier, there) && !isSame(here, there)) isJoined = false;
    return here;
  }

  function joinNode(node: WorkflowNode): WorkflowNode {
    const { id } = node;
    const earlier = nodeOf(before, id);
    const here = nodeOf(own, id);
    const there = nodeOf(theirs, id);
    if (here && there) {
      if (isSame(here, there)) return node;
      const changes = findOtherChanges({ before: earlier ?? {}, own: here, other: there });
      if (!changes) isJoined = false;
      return { ...node, ...changes };
    }
    if (earlier) {
      deleted.push(id);
      if (!isOnlyArranged(earlier, here ?? there ?? node)) isJoined = false;
    }
    return node;
  }

  const added = theirs.nodes.filter(({ id }) => !nodeOf(mine, id));
  const nodes = [...mine.nodes, ...added].map(joinNode);

  // The nodes tell to which group they belong, so the groups' own lists are filled at the end.
  const groupOf = ({ groups }: CanvasDocument, groupId: string) =>
    groups.filter(({ id }) => id === groupId).map((group) => ({ ...group, nodeIds: [] }));
  const groupIds = new Set([...own.groups, ...theirs.groups].map(({ id }) => id));
  const groups = [...groupIds].flatMap((id) =>
    choose(groupOf(before, id), groupOf(own, id), groupOf(theirs, id)),
  );

  // Both tabs may have given the same code to new nodes. Those of this tab get another one.
  const codes = new Set(theirs.nodes.map(({ calloutCode }) => calloutCode));
  const isTaken = ({ id, calloutCode }: WorkflowNode) =>
    !nodeOf(theirs, id) && !nodeOf(saved, id) && codes.has(calloutCode);
  const coded = fillCalloutCodes(
    theirs.callouts,
    nodes.map((node) => (isTaken(node) ? { ...node, calloutCode: undefined } : node)),
  );
  const all = {
    // If both tabs have renamed the project, the name that is saved last counts.
    title: before.title === own.title ? theirs.title : own.title,
    nodes: coded.nodes,
    groups,
    callouts: coded.state,
    viewport: mine.viewport,
  };
  // One tab may have connected a node that the other has deleted.
  const joined = applyChanges(all, [{ kind: 'remove', ids: deleted }]);
  // Both tabs may have connected the same nodes, each in another direction.
  const connected = [...joined.nodes];
  if (!isJoined || breakCircles(connected) !== connected) return undefined;
  return { ...joined, ...dropSmallGroups(joined.groups, connected) };
}
