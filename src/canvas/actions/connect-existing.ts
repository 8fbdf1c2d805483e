import { chooseTarget, findTargets } from '../keyboard/connect-by-keys.ts';
import type { CanvasAction } from './action.ts';

/** What a pointer does by drawing a connection from one card to another. */
export const connectExisting: CanvasAction = {
  id: 'connect-existing',
  label: 'Existing node',
  isAvailable: ({ nodeIds, side = 'right' }) => findTargets(nodeIds, side).length > 0,
  run: ({ nodeIds, side = 'right' }) => chooseTarget(nodeIds, side),
};
