import { parseAspectRatio } from '../../shared/models/aspect-ratio.ts';
import {
  MORLAVEX_IMAGE_LITE_MODEL,
  MORLAVEX_VIDEO_OMNI_MODEL,
} from '../../shared/morlavex-managed-models.ts';
import type { NodePatch, NodeType, Viewport, WorkflowNode } from '../../shared/workflow-node.ts';
import { getLastModelForType } from '../models/model-memory.ts';
import { getModelDefaultSettings } from '../models/model-settings.ts';
import { createNodeId } from './node-id.ts';
import { getNodeHeight, getNodeWidth, NODE_GAP } from './places/node-size.ts';
import { type ScreenPoint, toCanvas } from './places/points.ts';

/** The fields that a new node of the type starts with. */
export function getDefaultNodeFields(type: NodeType): NodePatch {
  switch (type) {
    case 'Video': {
      const model = getLastModelForType(type) ?? MORLAVEX_VIDEO_OMNI_MODEL.id;
      return {
        model,
        videoModel: model,
        videoMode: 'standard',
        ...getModelDefaultSettings(model),
      };
    }
    case 'Image': {
      const model = getLastModelForType(type) ?? MORLAVEX_IMAGE_LITE_MODEL.id;
      return { model, imageModel: model, ...getModelDefaultSettings(model) };
    }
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

/** For words that came from elsewhere. */
export const createTextNode = (text: string): WorkflowNode => ({
  ...createBlankNode('Text', 0, 0),
  prompt: text.replaceAll('\r\n', '\n'),
  model: 'Text',
  textMode: 'editing',
});

/** A node of its own where somebody asked for one: about its middle lies under the pointer. */
export function createNodeAt(type: NodeType, point: ScreenPoint, viewport: Viewport) {
  const { x, y } = toCanvas(point, viewport);
  return createBlankNode(type, x - 170, y - 100);
}

export interface ConnectedPlace {
  /** The side of the source on which the new node lies: on the right it takes the source's output. */
  side: 'left' | 'right';
  /** Where the connection was dropped; without it the node stands beside its source. */
  dropPoint?: ScreenPoint;
}

/** A node beside another one. On the left side it is the source that gets a new input. */
export function createConnectedNode(
  type: NodeType,
  source: WorkflowNode,
  { side, dropPoint }: ConnectedPlace,
  viewport: Viewport,
  overrides: NodePatch = {},
): { node: WorkflowNode; sourceParentIds?: string[] } {
  const blank = createBlankNode(type, 0, 0);
  const words = type === 'Audio Trim' ? trimmedAudioWords(source) : {};
  const isFed = side === 'right';
  const node: WorkflowNode = {
    ...blank,
    ...words,
    ...(isFed && {
      aspectRatio: inheritedAspectRatio(type, source) ?? blank.aspectRatio,
      parentIds: [source.id],
    }),
    ...overrides,
  };
  const place = dropPoint
    ? besideDrop(node, toCanvas(dropPoint, viewport))
    : besideSource(node, source, isFed);
  return {
    node: { ...node, ...place },
    ...(!isFed && { sourceParentIds: [...source.parentIds, node.id] }),
  };
}

const besideDrop = (node: WorkflowNode, { x, y }: { x: number; y: number }) => ({
  x,
  y: y - getNodeHeight(node) / 2,
});

/** Level with the other one; on its right when it may be fed by it. */
export const besideSource = (node: WorkflowNode, source: WorkflowNode, isFed: boolean) => ({
  x: isFed ? source.x + getNodeWidth(source) + NODE_GAP : source.x - getNodeWidth(node) - NODE_GAP,
  y: source.y,
});

const trimmedAudioWords = ({ title, prompt }: WorkflowNode) => ({
  title: title || prompt || 'Audio',
  prompt: prompt || title || 'Audio',
});

/** A clip made from a clip keeps lying or standing. */
function inheritedAspectRatio(type: NodeType, source: WorkflowNode) {
  if (type !== 'Video' || (source.type !== 'Video' && source.type !== 'Video Trim')) {
    return undefined;
  }
  const ratio = parseAspectRatio(source.resultAspectRatio || source.aspectRatio);
  if (ratio === undefined) return undefined;
  return ratio >= 1 ? '16:9' : '9:16';
}
