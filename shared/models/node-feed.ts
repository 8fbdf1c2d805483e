import type { NodeType, VideoMode } from '../workflow-node.ts';
import { resolveVideoMode, type VideoSetup } from './video-mode.ts';

/** What a picture or a clip is made from, as far as its model and settings depend on it. */
export interface NodeFeed extends VideoSetup {
  /** Width by height of the first input that has a shape. */
  ratio?: number;
  /** Some input holds nothing yet. */
  isIncomplete?: boolean;
}

/** The same for whoever has no canvas, only media of these types. */
export const feedFrom = (types: readonly NodeType[], videoMode?: VideoMode): NodeFeed => ({
  mode: resolveVideoMode({ connectedNodes: types.map((type) => ({ type })), videoMode }),
  inputs: types.map((type, index) => ({ id: `${index}`, type })),
});
