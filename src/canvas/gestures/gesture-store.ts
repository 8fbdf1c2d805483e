import { create } from 'zustand';
import type { Box, ScreenPoint } from '../../document/places/points.ts';

export interface ConnectionDrag {
  nodeId: string;
  side: 'left' | 'right';
  /** All nodes of a selection whose box the drag started from. */
  memberIds: readonly string[];
  bounds?: Box;
  end: ScreenPoint;
  hoveredNodeId?: string;
  /** Why the hovered node can't be connected, when it can't. */
  refusal?: string;
  /** What the keys do, when it is them that choose the node. */
  keyHint?: string;
}

/** What the pointer is doing to the canvas right now. */
export interface Gestures {
  isPanning: boolean;
  isMovingNodes: boolean;
  isResizingNodes: boolean;
  /** Nodes whose controls are out of the way, since they were dragged or held. */
  suppressedChromeNodeIds: readonly string[];
  selectionBox?: { start: ScreenPoint; end: ScreenPoint };
  connection?: ConnectionDrag;
  /** An input that is dragged onto another one of the same node. */
  inputDrag?: { nodeId: string; inputId: string; targetId: string };
}

export const useGestures = create<Gestures>(() => ({
  isPanning: false,
  isMovingNodes: false,
  isResizingNodes: false,
  suppressedChromeNodeIds: [],
}));

export const isDragging = ({
  isMovingNodes,
  isResizingNodes,
  selectionBox,
  connection,
}: Gestures) => Boolean(isMovingNodes || isResizingNodes || selectionBox || connection);
