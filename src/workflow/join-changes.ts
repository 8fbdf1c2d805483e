import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { CanvasDocument } from '../document/document.ts';
import { readDocument } from '../document/files/read-document.ts';
import { breakCircles } from '../document/inputs/break-circles.ts';
import { fillCalloutCodes } from '../document/inputs/callouts.ts';
import { indexNodes } from '../document/node-index.ts';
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
  // In the form in which the other version was read, so that the two can be compared.
  const savedAsRead = readDocument(writeProject(saved));
  let isJoined = true;

  function choose<Part>(before: Part, beforeAsRead: Part, own: Part, other: Part): Part {
    if (own === before || holdsChanges(other, beforeAsRead, own)) return other;
    if (!holdsChanges(own, beforeAsRead, other)) isJoined = false;
    return own;
  }
  const chooseField = <Name extends 'title' | 'groups'>(name: Name) =>
    choose(saved[name], savedAsRead[name], mine[name], theirs[name]);

  const nodeOf = ({ nodes }: CanvasDocument, id: string) => indexNodes(nodes).get(id);
  const ids = new Set([...mine.nodes, ...theirs.nodes].map(({ id }) => id));
  const nodes = [...ids].flatMap(
    (id) =>
      choose(nodeOf(saved, id), nodeOf(savedAsRead, id), nodeOf(mine, id), nodeOf(theirs, id)) ??
      [],
  );
  // Both tabs may have given the same code to new nodes. Those of this tab get another one.
  const codes = new Set(theirs.nodes.map(({ calloutCode }) => calloutCode));
  const isTaken = ({ id, calloutCode }: WorkflowNode) =>
    !nodeOf(theirs, id) && !nodeOf(saved, id) && codes.has(calloutCode);
  const coded = fillCalloutCodes(
    theirs.callouts,
    nodes.map((node) => (isTaken(node) ? { ...node, calloutCode: undefined } : node)),
  );
  const joined = {
    nodes: coded.nodes,
    title: chooseField('title'),
    groups: chooseField('groups'),
    callouts: coded.state,
    viewport: mine.viewport,
  };
  // Both tabs may have connected the same nodes, each in another direction.
  return isJoined && breakCircles(nodes) === nodes ? joined : undefined;
}

/** Whether one version of a node, a title and so on has all changes that were made in the other. */
function holdsChanges(version: unknown, before: unknown, other: unknown) {
  if (isSame(version, other) || isSame(before, other)) return true;
  if (!isNode(version) || !isNode(before) || !isNode(other)) return false;
  return [...new Set([...Object.keys(before), ...Object.keys(other)])].every(
    (name) => isSame(before[name], other[name]) || isSame(version[name], other[name]),
  );
}

const isNode = (part: unknown): part is Record<string, unknown> =>
  typeof part === 'object' && part !== null && 'id' in part;

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
