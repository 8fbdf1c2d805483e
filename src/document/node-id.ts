import { uuidv7 } from '../../shared/uuidv7.ts';

let newest = 0;

/**
 * Creates an id. Sorted as text, ids are in the order in which the nodes were created, which the queue
 * and the names of saved files rely on.
 */
export function createNodeId() {
  newest = Math.max(newest + 1, Date.now());
  return uuidv7(newest);
}
