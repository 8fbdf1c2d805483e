import { connectByKeys, findConnectionTargets } from '../gestures/connect-by-keys.ts';
import type { CanvasAction } from './action.ts';

/**
 * The keyboard's way to connect two nodes that are on the canvas, as a pointer does by drawing a line.
 */
export const connectExisting: CanvasAction = {
  id: 'connect-existing',
  label: 'Existing node',
  isAvailable: ({ nodeIds, side = 'right' }) => findConnectionTargets(nodeIds, side).length > 0,
  run: ({ nodeIds, side = 'right' }) => connectByKeys(nodeIds, side),
};
