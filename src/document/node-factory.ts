import { ownTitleOf } from '../../shared/node-title.ts';
import type { NodePatch, NodeType, Viewport, WorkflowNode } from '../../shared/workflow-node.ts';
import { startWithModel, startWithUsualModel } from '../models/start-model.ts';
import { createNodeId } from './node-id.ts';
import { getNodeHeight, getNodeWidth, NODE_GAP } from './places/node-size.ts';
import { type ScreenPoint, toCanvas } from './places/points.ts';

/** The fields of a new node of this type. */
export function getDefaultNodeFields(type: NodeType): NodePatch {
  switch (type) {
    case 'Video':
      return { videoMode: 'standard', ...startWithModel(type) };
    case 'Image':
      return startWithModel(type);
    case 'Link':
      return { model: 'Link', title: 'Link', linkPreviewStatus: 'idle' };
    default:
      return {};
  }
}

export const createBlankNode = (type: NodeType, x: number, y: number): WorkflowNode => ({
  id: createNodeId(),
  type,
  x,
  y,
  prompt: '',
  status: 'idle',
  model: 'Banana Pro',
  aspectRatio: 'Auto',
  resolution: 'Auto',
  parentIds: [],
  ...getDefaultNodeFields(type),
});

/** The same for a picture or a clip that somebody adds, with the model that they usually take. */
export const createUsualNode = (type: NodeType, x: number, y: number): WorkflowNode => ({
  ...createBlankNode(type, x, y),
  ...((type === 'Image' || type === 'Video') && startWithUsualModel(type)),
});

/** A text node for pasted or dropped text. */
export const createTextNode = (text: string): WorkflowNode => ({
  ...createBlankNode('Text', 0, 0),
  prompt: text.replaceAll('\r\n', '\n'),
  model: 'Text',
  textMode: 'editing',
});

/** A new node at this point, which is near its middle. */
export function createNodeAt(type: NodeType, point: ScreenPoint, viewport: Viewport) {
  const { x, y } = toCanvas(point, viewport);
  return createUsualNode(type, x - 170, y - 100);
}

interface ConnectedPlace {
  /**
   * The side of the source that the new node is on. On the right, it uses the source's result; on the
   * left, it becomes an input.
   */
  side: 'left' | 'right';
  /** Where the line was dropped. Without it, the node stands beside its source. */
  dropPoint?: ScreenPoint;
}

/** A new node that is connected to another one. On the left side, the source's own inputs change. */
export function createConnectedNode(
  type: NodeType,
  source: WorkflowNode,
  { side, dropPoint }: ConnectedPlace,
  viewport: Viewport,
  overrides: NodePatch = {},
): { node: WorkflowNode; sourceParentIds?: string[] } {
  const blank = createUsualNode(type, 0, 0);
  const words = wordsOfTrim(type, source);
  const isFed = side === 'right';
  const node: WorkflowNode = {
    ...blank,
    ...words,
    ...(isFed && { choice: withOpenShape(blank), parentIds: [source.id] }),
    ...overrides,
  };
  const place = dropPoint
    ? besideDrop(node, toCanvas(dropPoint, viewport))
    : besideSource(node, source, side);
  return {
    node: { ...node, ...place },
    ...(!isFed && { sourceParentIds: [...source.parentIds, node.id] }),
  };
}

const besideDrop = (node: WorkflowNode, { x, y }: { x: number; y: number }) => ({
  x: Math.round(x),
  y: Math.round(y - getNodeHeight(node) / 2),
});

/** The position of a node beside another one. */
export const besideSource = (node: WorkflowNode, source: WorkflowNode, side: 'left' | 'right') => ({
  x:
    side === 'right'
      ? source.x + getNodeWidth(source) + NODE_GAP
      : source.x - getNodeWidth(node) - NODE_GAP,
  y: source.y,
});

/** A trim is named after its source, also when it is saved as a file. */
function wordsOfTrim(type: NodeType, source: WorkflowNode): NodePatch {
  const title = ownTitleOf(source);
  const { prompt } = source;
  if (type === 'Video Trim') return { title, prompt: prompt || title || '' };
  if (type !== 'Audio Trim') return {};
  return { title: title || prompt || 'Audio', prompt: prompt || title || 'Audio' };
}

/**
 * A clip that begins with an input takes the aspect ratio of that, whichever was chosen for the last
 * clip.
 */
function withOpenShape({ type, choice }: WorkflowNode): WorkflowNode['choice'] {
  const { unchosen = [] } = choice ?? {};
  return type === 'Video' && !unchosen.includes('aspectRatio')
    ? { ...choice, unchosen: ['aspectRatio', ...unchosen] }
    : choice;
}
