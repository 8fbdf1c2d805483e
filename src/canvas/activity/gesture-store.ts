import { createWindowStore } from '../../backend/kept-for-account.ts';
import type { Box, ScreenPoint } from '../../document/places/points.ts';

interface ConnectionDrag {
  nodeId: string;
  side: 'left' | 'right';
  /** All nodes that will be connected: several when the line starts at a selection's frame. */
  memberIds: readonly string[];
  bounds?: Box;
  end: ScreenPoint;
  hoveredNodeId?: string;
  /** The reason why the hovered node can't be connected. */
  refusal?: string;
}

/** What the pointer is doing on the canvas at this moment. */
export interface Gestures {
  isCanvasPanning: boolean;
  isNodeDragging: boolean;
  isResizingNodes: boolean;
  /** Nodes whose panel and connectors are hidden, because they were dragged or held. */
  suppressedChromeNodeIds: readonly string[];
  selectionBox?: { start: ScreenPoint; end: ScreenPoint };
  connection?: ConnectionDrag;
  /** The input that is being dragged, and the input of the same node under the pointer. */
  inputDrag?: { nodeId: string; inputId: string; targetId: string };
}

export const useGestures = createWindowStore<Gestures>(() => ({
  isCanvasPanning: false,
  isNodeDragging: false,
  isResizingNodes: false,
  suppressedChromeNodeIds: [],
}));

export const isDragging = ({
  isNodeDragging,
  isResizingNodes,
  selectionBox,
  connection,
}: Gestures) => Boolean(isNodeDragging || isResizingNodes || selectionBox || connection);
