import type { NodeType, VideoMode } from '../workflow-node.ts';
import { resolveVideoMode, type VideoSetup } from './video-mode.ts';

/** The inputs of a node, as far as its model and settings depend on them. */
export interface NodeFeed extends VideoSetup {
  /** The width divided by the height of the first input that has an aspect ratio. Assets come last. */
  ratio?: number;
  /** The same of the result that the node shows. */
  ownRatio?: number;
  /** The height of the first clip in pixels, or the width if that is smaller. */
  lines?: number;
  /** The number of further inputs that are connected, but not sent, since an order has only so many. */
  unsent?: number;
  /** An input is still empty. */
  isIncomplete?: boolean;
}

/** The inputs for orders that come without a canvas, from media of these types. */
export const feedFrom = (types: readonly NodeType[], videoMode?: VideoMode): NodeFeed => ({
  mode: resolveVideoMode({ connectedNodes: types.map((type) => ({ type })), videoMode }),
  inputs: types.map((type, index) => ({ id: `${index}`, type })),
});
