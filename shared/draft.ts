import type { WorkflowNode } from './workflow-node.ts';

/**
 * The changes of the open canvas since the last draft. Each field holds the new state, not a
 * difference, so a draft can be applied more than once, and on top of a save that already includes
 * it.
 */
export interface CanvasDraft {
  nodes?: WorkflowNode[];
  /** The ids of all nodes in drawing order. Set when nodes were added, removed or reordered. */
  order?: string[];
  /** Any other field of the canvas. */
  [field: string]: unknown;
}

/**
 * The saved state of a project that a draft builds on: its revision, and the opening that saved it.
 */
export interface SavedState {
  revision: number;
  openingId?: string;
}

/** The first part of a draft, which says what the draft builds on. */
export interface DraftStart {
  /** Undefined for a canvas that was never saved. */
  base?: SavedState;
  /**
   * True when the first change holds the whole canvas, so that the draft can be shown without the
   * saved project.
   */
  isWhole: boolean;
}

/** The changes that one opening of a canvas made since its last save, the oldest first. */
export interface KeptDraft extends DraftStart {
  workflowId: string;
  openingId: string;
  changes: { version: number; draft: CanvasDraft }[];
  /** When the first change was kept. Only drafts of versions without opening ids have it. */
  begunAt?: number;
}
