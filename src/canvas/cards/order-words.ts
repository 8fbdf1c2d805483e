import { findCatalogModel } from '../../../shared/models/model-settings.ts';
import { getNodeOrder } from '../../document/changes/node-order.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodes } from '../../document/store.ts';
import { describeRequest } from '../../queue/index.ts';

/**
 * With which model a node is generated, what else is made, and who pays, for buttons outside of its panel,
 * where nothing else tells it.
 */
export const useOrderWords = (id = '') =>
  useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    const model = node && findCatalogModel(getNodeOrder(node, index)?.modelId);
    return model ? `${model.name}. ${describeRequest([id])}` : undefined;
  });
