import { type ModelSettings, pickModelSettings } from '../../../shared/generation-settings.ts';
import { findCatalogModel, getNodeModelId } from '../../../shared/models/model-settings.ts';
import {
  checkOrder,
  completeSettings,
  describeRefusal,
  getSentSettings,
  type Order,
} from '../../../shared/models/orders.ts';
import { isMorlavexManagedMediaModel } from '../../../shared/morlavex-managed-models.ts';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { whyInactive } from '../../models/model-trouble.ts';
import type { NodeIndex } from '../node-index.ts';
import { showsVideoFrame } from '../results/video-moment.ts';
import { getNodeFeed } from './node-feed.ts';

/** What a node orders of its model; nothing for one that no model makes. */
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

/** The settings that the node is sent with where nobody has chosen, or where its inputs decide. */
export function settleNode(node: WorkflowNode, nodes: NodeIndex): NodePatch {
  const order = getNodeOrder(node, nodes);
  return order && findCatalogModel(order.modelId) ? completeSettings(order) : {};
}

/** The node's settings that its service is told. */
export function getNodeSettings(node: WorkflowNode, nodes: NodeIndex): ModelSettings {
  const order = getNodeOrder(node, nodes);
  return order ? getSentSettings(order) : {};
}

/** Why a node isn't ordered, and what the person can do about it. */
export interface OrderRefusal {
  message: string;
  action?: string;
  /** Where the person can change it: in that window, or in the panel of the node. */
  remedy: 'api-providers' | 'panel';
}

/**
 * Why the node can't be ordered as it is: an order never changes the model, who pays, or a chosen
 * setting by itself. Nothing when it can.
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
  const lack = isMorlavexManagedMediaModel(model.id)
    ? undefined
    : whyInactive(model, activeModelIds);
  if (lack) {
    return {
      message: `${model.name} ${lack}.`,
      action: 'Change that in API Providers, or choose another model.',
      remedy: 'api-providers',
    };
  }
  const changes = checkOrder(order).filter(
    // Nobody chooses the shape and the size of a style.
    ({ what, hasNoEffect }) => !hasNoEffect && (what === 'model' || order.type !== 'Style'),
  );
  if (changes.length === 0) return undefined;
  return {
    message: changes.map(describeRefusal).join(' '),
    remedy: 'panel',
    ...(changes[0]?.what === 'model' && { action: 'Choose another model, or other inputs.' }),
  };
}
