import type { Viewport, WorkflowGroup, WorkflowNode } from './workflow-node.ts';

/**
 * What changed on the open canvas since the last draft. Each part holds the new state and not the
 * way there, so drafts may be applied more than once, and on top of a save that already has them.
 */
export interface CanvasDraft {
  nodes?: WorkflowNode[];
  /** All node ids in drawing order, when nodes came, went or changed places. */
  order?: string[];
  groups?: readonly WorkflowGroup[];
  title?: string;
  viewport?: Viewport;
  callouts?: { nextCalloutNumber: number; calloutSuffixCursor: Record<string, number> };
}
