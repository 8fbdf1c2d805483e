import {
  classifyInputNodes,
  isMotionControlModel,
  orderFrames,
} from '../../../shared/models/video-mode.ts';
import { isVideoNode, type NodePatch, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { CanvasChange } from '../document.ts';
import {
  canConnectNodes,
  getVideoFrameSelectionDefaults,
  isBlankImage,
  parentsOf,
} from '../inputs/connections.ts';
import { withoutInputs } from '../inputs/named-inputs.ts';
import { getTrimSource } from '../inputs/trim-source.ts';
import { asFrames } from '../inputs/video-setup.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { shownPicture } from '../results/shown-picture.ts';

/**
 * The changes that connect the sources to the target, one after the other, as far as the connection
 * rules allow.
 */
export function connectNodes(
  sourceIds: readonly string[],
  targetId: string,
  nodes: readonly WorkflowNode[],
): CanvasChange[] {
  let now = indexNodes(nodes);
  let own: Map<string, WorkflowNode> | undefined;
  let target = now.get(targetId);
  let patch: NodePatch = {};
  for (const id of sourceIds) {
    const source = now.get(id);
    if (!source || !target || target.parentIds.includes(id)) continue;
    if (!canConnectNodes(id, targetId, now)) continue;
    const frame = getVideoFrameSelectionDefaults(source, target, now);
    patch = {
      ...patch,
      ...(frame !== 'refused' && frame),
      ...keepFrames(source, target, now),
      parentIds: [...getRemainingParents(source, target, now), id],
    };
    target = { ...target, ...patch } as WorkflowNode;
    if (id === sourceIds.at(-1)) break;
    // The rules for the next source need the target's new inputs. One copy of the index is changed for
    // all, since hundreds of nodes may be selected.
    own ??= new Map(now);
    now = own.set(targetId, target);
  }
  return patch.parentIds ? [{ kind: 'patch', id: targetId, patch }] : [];
}

/**
 * Notes which picture a clip begins with and which it ends with, before a third one comes: that one may
 * replace either, and the other keeps its place. A single picture is the first one again.
 */
function keepFrames(source: WorkflowNode, target: WorkflowNode, nodes: NodeIndex): NodePatch {
  if (target.type !== 'Video' || target.videoMode === 'reference' || source.type === 'Text')
    return {};
  const inputs = parentsOf(target, nodes).filter(({ type }) => type !== 'Text');
  const { imageInputNodes: pictures, hasMixedInputs } = classifyInputNodes(inputs);
  if (hasMixedInputs) return {};
  if (pictures.length === 1 && target.frameInputs) return { frameInputs: undefined };
  if (pictures.length !== 2) return {};
  return { frameInputs: asFrames(orderFrames(target, pictures).map((frame) => frame?.id)) };
}

/**
 * The parents that a node keeps beside a new one. A trim takes the place of the clip that it was cut from,
 * if that is the only one. Motion control takes only one character, so a picture takes the place of an empty
 * node that was meant for it.
 */
function getRemainingParents(source: WorkflowNode, target: WorkflowNode, nodes: NodeIndex) {
  if (target.type === 'Video' && source.type === 'Video Trim') {
    const media = parentsOf(target, nodes).filter(({ type }) => type !== 'Text');
    const isWhole = media.length === 1 && media[0]?.id === getTrimSource(source, nodes)?.id;
    if (isWhole) return target.parentIds.filter((id) => id !== media[0]?.id);
  }
  if (!isMotionControlModel(target.videoModel) || isVideoNode(source) || !shownPicture(source)) {
    return target.parentIds;
  }
  const isPlaceholder = (parent: WorkflowNode | undefined) =>
    parent?.type === 'Image' &&
    isBlankImage(parent) &&
    !parent.prompt.trim() &&
    parent.parentIds.length === 0;
  return target.parentIds.filter((id) => !isPlaceholder(nodes.get(id)));
}

export const disconnectNodes = (
  { parentId, childId }: { parentId: string; childId: string },
  nodes: readonly WorkflowNode[],
): CanvasChange[] => {
  const index = indexNodes(nodes);
  const child = index.get(childId);
  if (!child?.parentIds.includes(parentId)) return [];
  const patch = withoutInputs(child, new Set([parentId]), index);
  return [{ kind: 'patch', id: childId, patch }];
};
