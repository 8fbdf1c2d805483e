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

/** The state of a project that a draft changes: a revision, and the opening that saved it. */
export interface SavedState {
  revision: number;
  openingId?: string;
}

/** How a draft begins. */
export interface DraftStart {
  /** Nothing for a canvas that was never saved. */
  base?: SavedState;
  /** Its first change holds the whole canvas, and needs no base to be shown. */
  isWhole: boolean;
}

/** What one opening of a canvas kept since its last save, the oldest change first. */
export interface KeptDraft extends DraftStart {
  workflowId: string;
  openingId: string;
  changes: { version: number; draft: CanvasDraft }[];
  /** Only of drafts by versions that knew no openings: when the first change was kept. */
  begunAt?: number;
}
