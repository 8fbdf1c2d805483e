import { findCatalogModel, getNodeModelId } from '../../../shared/models/model-settings.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodes } from '../../document/store.ts';
import { describePayer } from '../../models/payers.ts';

/**
 * With which model a node is generated and who pays, for buttons outside of its panel, where nothing else
 * tells it.
 */
export const useOrderWords = (id = '') =>
  useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    const model = node && findCatalogModel(getNodeModelId(node));
    return model ? `${model.name}. ${describePayer(model)}` : undefined;
  });
