import { uuidv7 } from '../../shared/uuidv7.ts';

let newest = 0;

/**
 * Ids sort as texts in the order in which the nodes were made, also those of the same moment: the
 * queue and the names of saved files go by them.
 */
export function createNodeId() {
  newest = Math.max(newest + 1, Date.now());
  return uuidv7(newest);
}
