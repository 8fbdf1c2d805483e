import {
  getRequestedAspectRatio,
  parseAspectRatioLabel,
} from '../../../shared/models/aspect-ratio.ts';
import {
  isMorlavexManagedMediaModel,
  MANAGED_EDIT_SIZES,
} from '../../../shared/morlavex-managed-models.ts';
import { isReferenceNodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { getResultAspectRatio } from '../results/shown-picture.ts';
import type { Box } from './points.ts';

/** The horizontal distance between a node and one that is created beside it. */
export const NODE_GAP = 100;
/** The height of the name above a card. */
export const NAME_HEIGHT = 28;

const WIDE = 16 / 9;

export const getNodeWidth = (node: WorkflowNode, parent?: WorkflowNode) =>
  Math.min(getWholeWidth(node, parent), node.fittedWidth ?? Number.POSITIVE_INFINITY);

function getWholeWidth(node: WorkflowNode, parent?: WorkflowNode) {
  if (Number.isFinite(node.customWidth)) return node.customWidth as number;
  switch (node.type) {
    case 'Video Trim': {
      if (!hasClip(node, parent)) return 340;
      const ratio = trimAspectRatio(node, parent);
      return ratio < 1 ? Math.round(Math.min(500, 500 * ratio)) : 500;
    }
    case 'Audio Trim':
      return 500;
    case 'Audio':
      return 420;
    case 'Video':
      return 385;
    default:
      return isReferenceNodeType(node.type) ? 180 : 365;
  }
}

export function getNodeHeight(node: WorkflowNode, parent?: WorkflowNode) {
  const width = getNodeWidth(node, parent);
  if (node.type === 'Video Trim') {
    return hasClip(node, parent) ? width / trimAspectRatio(node, parent) : 380;
  }
  if (node.type === 'Audio Trim' || node.type === 'Audio') return width / WIDE;
  if (isReferenceNodeType(node.type)) return (width * 215) / 180;
  const height = width / cardAspectRatio(node);
  return isWritingAtLength(node) ? Math.max(height, LONG_TEXT_HEIGHT) : height;
}

/** How much taller an empty card gets once it has a result, or its text. */
export function getRoomBelow(node: WorkflowNode) {
  if (node.resultUrl) return 0;
  const asked = getNodeHeight({ ...node, status: node.type === 'Text' ? 'idle' : 'loading' });
  // Morlavex's own models may make a picture that is taller than the shape that was asked for.
  const sizes = isMorlavexManagedMediaModel(node.imageModel) ? MANAGED_EDIT_SIZES : {};
  const made = parseAspectRatioLabel(sizes[node.aspectRatio ?? '']?.replace('x', ':'));
  const height = made ? Math.max(asked, getNodeWidth(node) / made) : asked;
  return Math.max(0, height - getNodeHeight(node));
}

/** The height of a text card whose field was expanded. */
const LONG_TEXT_HEIGHT = 376;

const isWritingAtLength = (node: WorkflowNode) =>
  node.type === 'Text' && node.textMode === 'editing' && Boolean(node.isPromptExpanded);

function cardAspectRatio(node: WorkflowNode) {
  if (node.type === 'Link') return 4 / 3;
  if (node.status === 'loading') {
    return getRequestedAspectRatio(node) ?? getResultAspectRatio(node) ?? WIDE;
  }
  // An old picture stays visible while a new one is generated or after that has failed.
  if (node.resultUrl || node.selectedVideoFrameUrl) {
    return (
      getResultAspectRatio(node) ??
      getRequestedAspectRatio(node) ??
      (node.type === 'Video' ? WIDE : 1)
    );
  }
  return 4 / 3;
}

/** A trimmed clip exists even if its source was deleted or is being generated again. */
const hasClip = (trim: WorkflowNode, source?: WorkflowNode) =>
  Boolean(trim.resultUrl) || (source?.status === 'success' && Boolean(source.resultUrl));

const trimAspectRatio = (trim: WorkflowNode, source?: WorkflowNode) =>
  getResultAspectRatio(trim) ??
  (source && (getResultAspectRatio(source) ?? getRequestedAspectRatio(source))) ??
  WIDE;

const boxes = new WeakMap<WorkflowNode, { parent: WorkflowNode | undefined; box: Box }>();

/** The box of a node. Only the size of trimmed clips depends on their source. */
export function getNodeBox(node: WorkflowNode, nodes: NodeIndex): Box {
  const parent = node.type === 'Video Trim' ? nodes.get(node.parentIds[0] ?? '') : undefined;
  const known = boxes.get(node);
  if (known && known.parent === parent) return known.box;
  const box = {
    left: node.x,
    top: node.y,
    right: node.x + getNodeWidth(node, parent),
    bottom: node.y + getNodeHeight(node, parent),
  };
  boxes.set(node, { parent, box });
  return box;
}

const lists = new WeakMap<readonly WorkflowNode[], readonly Box[]>();

/**
 * The boxes of all nodes. They are calculated once for each list, since the view needs them in every
 * frame.
 */
export function getNodeBoxes(nodes: readonly WorkflowNode[]): readonly Box[] {
  let list = lists.get(nodes);
  if (!list) {
    const index = indexNodes(nodes);
    list = nodes.map((node) => getNodeBox(node, index));
    lists.set(nodes, list);
  }
  return list;
}

const EMPTY_BOUNDS: Box = { left: 0, top: 0, right: 0, bottom: 0 };

export function getNodesBounds(some: readonly WorkflowNode[], all: NodeIndex): Box {
  if (some.length === 0) return EMPTY_BOUNDS;
  const { POSITIVE_INFINITY: most, NEGATIVE_INFINITY: least } = Number;
  const bounds = { left: most, top: most, right: least, bottom: least };
  for (const node of some) {
    const box = getNodeBox(node, all);
    bounds.left = Math.min(bounds.left, box.left);
    bounds.top = Math.min(bounds.top, box.top);
    bounds.right = Math.max(bounds.right, box.right);
    bounds.bottom = Math.max(bounds.bottom, box.bottom);
  }
  return bounds;
}
