/*
 * Works out the patches that connect or disconnect nodes, without changing the nodes themselves.
 * `connectNodes` adds the sources one by one to a working copy of the target and returns a single
 * patch for all that were accepted. An empty list means that nothing changes.
 */
import {
  isVideoNode,
  isVideoNodeType,
  type NodePatch,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { canConnectNodes, hasVideoFrameSourceConflict, selectVideoFrame } from './connections.ts';
import type { CanvasChange } from './document.ts';
import { indexNodes } from './node-index.ts';

/** The changes that make the sources feed the target, each in turn, as far as the rules allow. */
export function connectNodes(
  sourceIds: readonly string[],
  targetId: string,
  nodes: readonly WorkflowNode[],
): CanvasChange[] {
  const index = indexNodes(nodes);
  let target = index.get(targetId);
  let patch: NodePatch = {};
  for (const id of sourceIds) {
    const source = index.get(id);
    // Also skips an id that is given twice, since the working target has it as a parent by the
    // second turn.
    if (!source || !target || target.parentIds.includes(id)) continue;
    // The rules must see the inputs accepted so far; in `nodes` the target still has only its old
    // ones.
    const now = nodes.map((node) => (node.id === targetId ? (target as WorkflowNode) : node));
    if (!canConnectNodes(id, targetId, now) || hasVideoFrameSourceConflict(source, target, now)) {
      continue;
    }
    const frame = selectVideoFrame(source, target, now);
    // A refused frame adds no fields, yet the source still becomes a parent.
    patch = {
      ...patch,
      ...(frame !== 'refused' && frame),
      ...inheritedRatio(source, target, now),
      parentIds: [...target.parentIds, id],
    };
    target = { ...target, ...patch } as WorkflowNode;
  }
  return patch.parentIds ? [{ kind: 'patch', id: targetId, patch }] : [];
}

/** A clip made from a clip takes its ratio, unless somebody chose another. */
function inheritedRatio(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: readonly WorkflowNode[],
) {
  const index = indexNodes(nodes);
  // Text parents don't count: a target at "16:9" with only those takes the clip's ratio, but keeps
  // its own once a picture feeds it.
  const hasOtherInputs = target.parentIds.some((id) => index.get(id)?.type !== 'Text');
  const isOpen = target.aspectRatio === 'Auto' || !hasOtherInputs;
  return isVideoNode(source) && isVideoNodeType(target.type) && isOpen && source.aspectRatio
    ? { aspectRatio: source.aspectRatio }
    : {};
}

export const disconnectNodes = (
  { parentId, childId }: { parentId: string; childId: string },
  nodes: readonly WorkflowNode[],
): CanvasChange[] => {
  const child = indexNodes(nodes).get(childId);
  // A child that isn't found ends here too.
  if (!child?.parentIds.includes(parentId)) return [];
  const parentIds = child.parentIds.filter((id) => id !== parentId);
  return [{ kind: 'patch', id: childId, patch: { parentIds } }];
};
