import { withNewChoice } from '../../shared/models/node-choice.ts';
import type {
  GroupAlignment,
  NodePatch,
  Viewport,
  WorkflowGroup,
  WorkflowNode,
} from '../../shared/workflow-node.ts';
import {
  assignDuplicateCodes,
  assignIndependentCodes,
  type CalloutState,
  fillCalloutCodes,
  INITIAL_CALLOUTS,
  parseCalloutCode,
} from './inputs/callouts.ts';
import { withoutInputs } from './inputs/named-inputs.ts';
import { indexNodes } from './node-index.ts';
import { arrangeNodes, dropSmallGroups } from './places/groups.ts';
import { placeNearby } from './places/place-nodes.ts';
import { releaseVideoFrames } from './results/video-moment.ts';
import { keepStackConnections } from './stacks/image-stacks.ts';

/** The part of the canvas that is saved with the project. Later nodes are drawn above earlier ones. */
export interface CanvasDocument {
  title: string;
  nodes: readonly WorkflowNode[];
  groups: readonly WorkflowGroup[];
  viewport: Viewport;
  callouts: CalloutState;
}

export const EMPTY_DOCUMENT: CanvasDocument = {
  title: 'Untitled Canvas',
  nodes: [],
  groups: [],
  viewport: { x: 0, y: 0, zoom: 1 },
  callouts: INITIAL_CALLOUTS,
};

/** The changed fields of a node. A function is called for each state of the node that undo remembers. */
export type NodeUpdate = NodePatch | ((node: WorkflowNode) => NodePatch);

/** All kinds of changes to a canvas. Drags, pastes and finished generations all use them. */
export type CanvasChange =
  | { kind: 'add'; nodes: readonly WorkflowNode[]; groups?: readonly WorkflowGroup[] }
  /**
   * The copies still have their originals' callout codes, from which new ones are derived: 3 becomes 3A.
   */
  | { kind: 'add-copies'; nodes: readonly WorkflowNode[] }
  /** With `where`, the node is changed only while it has these values. */
  | { kind: 'patch'; id: string; patch: NodeUpdate; where?: NodePatch }
  | { kind: 'patch-each'; patches: readonly (NodePatch & { id: string })[] }
  | { kind: 'move'; ids: readonly string[]; dx: number; dy: number }
  | { kind: 'remove'; ids: readonly string[] }
  | { kind: 'replace'; nodes: readonly WorkflowNode[] }
  | { kind: 'group'; group: WorkflowGroup }
  | { kind: 'patch-group'; id: string; patch: Partial<Omit<WorkflowGroup, 'id'>> }
  | { kind: 'ungroup'; id: string }
  | { kind: 'arrange'; ids: readonly string[]; alignment: GroupAlignment }
  | { kind: 'title'; title: string }
  | { kind: 'viewport'; viewport: Viewport };

/** The document after the changes. It is the same object when nothing has changed. */
export function applyChanges(document: CanvasDocument, changes: readonly CanvasChange[]) {
  const changed = changes.reduce(applyChange, document);
  return changed.nodes === document.nodes
    ? changed
    : withNodes(changed, releaseVideoFrames(changed.nodes));
}

function applyChange(document: CanvasDocument, change: CanvasChange): CanvasDocument {
  const { nodes, groups } = document;
  switch (change.kind) {
    case 'add':
      return addNodes(
        change.groups ? { ...document, groups: [...groups, ...change.groups] } : document,
        change.nodes,
      );
    case 'add-copies':
      return addCopies(document, change.nodes);
    case 'patch':
    case 'patch-each':
      return withNodes(document, patchNodes(nodes, change));
    case 'move':
      return withNodes(
        document,
        mapNodes(nodes, new Set(change.ids), ({ x, y }) => ({
          x: x + change.dx,
          y: y + change.dy,
        })),
      );
    case 'remove':
      return removeNodes(document, new Set(change.ids));
    case 'replace': {
      const { nodes: coded, state } = fillCalloutCodes(document.callouts, change.nodes);
      return { ...document, ...dropSmallGroups(groups, coded), callouts: state };
    }
    case 'group': {
      const { id: groupId, nodeIds, alignment } = change.group;
      const members = mapNodes(nodes, new Set(nodeIds), () => ({ groupId }));
      // The nodes leave their old groups, which may become too small to exist.
      const grouped = { ...document, ...dropSmallGroups([...groups, change.group], members) };
      return arrange(grouped, nodeIds, alignment);
    }
    case 'patch-group':
      return {
        ...document,
        groups: groups.map((group) =>
          group.id === change.id ? { ...group, ...change.patch } : group,
        ),
      };
    case 'ungroup':
      return {
        ...document,
        ...dropSmallGroups(
          groups.filter(({ id }) => id !== change.id),
          nodes,
        ),
      };
    case 'arrange':
      return arrange(document, change.ids, change.alignment);
    case 'title':
      return change.title === document.title ? document : { ...document, title: change.title };
    case 'viewport':
      return { ...document, viewport: change.viewport };
  }
}

const withNodes = (document: CanvasDocument, nodes: readonly WorkflowNode[]): CanvasDocument =>
  nodes === document.nodes ? document : { ...document, nodes };

type PatchChange = Extract<CanvasChange, { kind: 'patch' | 'patch-each' }>;
const patchers = new WeakMap<PatchChange, (node: WorkflowNode) => WorkflowNode>();

/**
 * Applies a patch to the document or to one of the states that undo remembers. These share most nodes,
 * and still do so afterwards.
 */
function patchNodes(nodes: readonly WorkflowNode[], change: PatchChange) {
  let patch = patchers.get(change);
  if (!patch) {
    patch = createPatcher(change);
    patchers.set(change, patch);
  }
  const patchOne = (node: WorkflowNode) => {
    const patched = patch(node);
    return patched === node ? node : keepStackConnections(nodes, node, patched);
  };
  if (change.kind === 'patch') {
    const place = nodes.findIndex(({ id }) => id === change.id);
    const node = nodes[place];
    const patched = node && patchOne(node);
    return patched === node ? nodes : nodes.with(place, patched!);
  }
  const patched = nodes.map(patchOne);
  return patched.every((node, index) => node === nodes[index]) ? nodes : patched;
}

function createPatcher(change: PatchChange) {
  const updates = new Map<string, NodeUpdate>(
    change.kind === 'patch'
      ? [[change.id, change.patch]]
      : change.patches.map(({ id, ...patch }) => [id, patch]),
  );
  const isMeant = (node: WorkflowNode) =>
    change.kind === 'patch-each' || !differsFrom(node, change.where ?? {});
  const known = new WeakMap<WorkflowNode, WorkflowNode>();

  return (node: WorkflowNode) => {
    const update = updates.get(node.id);
    if (!update) return node;
    let patched = known.get(node);
    if (!patched) {
      const patch = withNewChoice(node, patchOf(update, node));
      patched = isMeant(node) && differsFrom(node, patch) ? { ...node, ...patch } : node;
      known.set(node, patched);
    }
    return patched;
  };
}

export const patchOf = (update: NodeUpdate, node: WorkflowNode) =>
  typeof update === 'function' ? update(node) : update;

/**
 * Patches some of the nodes. All others, and those that the patch doesn't change, stay the same objects.
 */
function mapNodes(
  nodes: readonly WorkflowNode[],
  ids: ReadonlySet<string>,
  patchFor: (node: WorkflowNode) => NodePatch,
) {
  let changed = false;
  const patched = nodes.map((node) => {
    if (!ids.has(node.id)) return node;
    const patch = patchFor(node);
    if (!differsFrom(node, patch)) return node;
    changed = true;
    return { ...node, ...patch };
  });
  return changed ? patched : nodes;
}

const differsFrom = (node: WorkflowNode, patch: NodePatch) =>
  Object.entries(patch).some(([field, value]) => !isSame(node[field as keyof WorkflowNode], value));

const isSame = (a: unknown, b: unknown) =>
  Object.is(a, b) ||
  (typeof a === 'object' && typeof b === 'object' && JSON.stringify(a) === JSON.stringify(b));

function addNodes(document: CanvasDocument, added: readonly WorkflowNode[]): CanvasDocument {
  const withoutCode = added.filter(({ calloutCode }) => !calloutCode);
  const { nodes: coded, state } = assignIndependentCodes(document.callouts, withoutCode);
  const index = indexNodes(coded);
  return {
    ...document,
    nodes: [...document.nodes, ...added.map((node) => index.get(node.id) ?? node)],
    callouts: state,
  };
}

function addCopies(document: CanvasDocument, copies: readonly WorkflowNode[]): CanvasDocument {
  const codes = copies.map(({ calloutCode = '' }) => calloutCode);
  const { nodes, state } = codes.every(parseCalloutCode)
    ? assignDuplicateCodes(document.callouts, copies, codes)
    : assignIndependentCodes(document.callouts, copies);
  return { ...document, nodes: [...document.nodes, ...nodes], callouts: state };
}

/**
 * Removes nodes and all references to them: a reference to a missing node would still count as an input.
 */
function removeNodes(document: CanvasDocument, ids: ReadonlySet<string>): CanvasDocument {
  const left = document.nodes.filter(({ id }) => !ids.has(id));
  if (left.length === document.nodes.length) return document;
  const index = indexNodes(document.nodes);
  const pruned = left.map((node) => {
    const losesParent = node.parentIds.some((id) => ids.has(id));
    const losesFrame = node.frameInputs?.some(({ nodeId }) => ids.has(nodeId));
    if (!losesParent && !losesFrame) return node;
    return { ...node, ...withoutInputs(node, ids, index) };
  });
  return { ...document, ...dropSmallGroups(document.groups, pruned) };
}

/** Lays the nodes out where they were, or in the nearest place where they cover no others. */
function arrange(
  document: CanvasDocument,
  ids: readonly string[],
  alignment: GroupAlignment,
): CanvasDocument {
  const wanted = new Set(ids);
  const members = document.nodes.filter(({ id }) => wanted.has(id));
  if (members.length === 0) return document;
  const places = arrangeNodes(members, alignment, indexNodes(document.nodes));
  const arranged = members.map((node) => ({
    ...node,
    ...places.get(node.id),
    fittedWidth: undefined,
  }));
  const others = document.nodes.filter(({ id }) => !wanted.has(id));
  const placed = indexNodes(placeNearby(arranged, others));
  return withNodes(
    document,
    mapNodes(document.nodes, wanted, ({ id }) => {
      const { x, y } = placed.get(id)!;
      return { x, y, fittedWidth: undefined };
    }),
  );
}
