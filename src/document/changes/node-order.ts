import { type ModelSettings, pickModelSettings } from '../../../shared/generation-settings.ts';
import { findCatalogModel, getNodeModelId } from '../../../shared/models/model-settings.ts';
import { asChosen, keepChoice } from '../../../shared/models/node-choice.ts';
import {
  checkOrder,
  completeSettings,
  describeRefusal,
  getSentSettings,
  type Order,
} from '../../../shared/models/orders.ts';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { whyInactive } from '../../models/model-trouble.ts';
import { getNodeFeed } from '../inputs/node-feed.ts';
import type { NodeIndex } from '../node-index.ts';
import { showsVideoFrame } from '../results/video-moment.ts';

/** The order that a node sends to its model. Undefined for nodes without a model. */
export function getNodeOrder(node: WorkflowNode, nodes: NodeIndex): Order | undefined {
  const { type } = node;
  if ((type !== 'Image' && type !== 'Style' && type !== 'Video') || showsVideoFrame(node)) {
    return undefined;
  }
  return {
    type,
    modelId: getNodeModelId(node),
    settings: pickModelSettings(node),
    feed: getNodeFeed(node, nodes),
  };
}

/** The change that completes the node's settings with those that its order will have. */
export function completeNodeSettings(node: WorkflowNode, nodes: NodeIndex): NodePatch {
  const order = getNodeOrder(node, nodes);
  if (!order || !findCatalogModel(order.modelId)) return {};
  const settings = completeSettings(order);
  return { ...settings, choice: keepChoice(asChosen(node), { ...node, ...settings }) };
}

/** The node's settings that are sent to its service. */
export function getNodeSettings(node: WorkflowNode, nodes: NodeIndex): ModelSettings {
  const order = getNodeOrder(node, nodes);
  return order ? getSentSettings(order) : {};
}

/** The reason why a node can't be generated, with advice for the person. */
export interface OrderRefusal {
  message: string;
  action?: string;
  /** The place where the person can solve it: the "API Providers" window or the panel of the node. */
  remedy: 'api-providers' | 'panel';
}

/**
 * The reason why the node can't be generated with its model and settings. Undefined if it can. An order
 * never changes the model, the payer or a chosen setting by itself.
 */
export function refuseOrder(
  node: WorkflowNode,
  nodes: NodeIndex,
  activeModelIds: ReadonlySet<string>,
): OrderRefusal | undefined {
  const order = getNodeOrder(node, nodes);
  if (!order) return undefined;
  const model = findCatalogModel(order.modelId);
  if (!model) {
    return {
      message: 'The model of this node is no longer there.',
      action: 'Choose another one.',
      remedy: 'panel',
    };
  }
  const lack = whyInactive(model, activeModelIds);
  if (lack) {
    return {
      message: `${model.name} ${lack}.`,
      action: 'Change that in API Providers, or choose another model.',
      remedy: 'api-providers',
    };
  }
  const changes = checkOrder(order).filter(
    // The settings of styles aren't chosen by the person.
    ({ what, hasNoEffect }) => !hasNoEffect && (what === 'model' || order.type !== 'Style'),
  );
  if (changes.length === 0) return undefined;
  return {
    message: changes.map(describeRefusal).join(' '),
    remedy: 'panel',
    ...(changes[0]?.what === 'model' && { action: 'Choose another model, or other inputs.' }),
  };
}
