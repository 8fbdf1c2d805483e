import type { CanvasDraft, DraftStart } from '../../shared/draft.ts';
import { messageOf } from '../../shared/failure.ts';
import type { Opening } from '../../shared/opening.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../document/document.ts';
import type { Canvas, CanvasState } from '../document/store.ts';
import { draftOf } from './draft.ts';

export interface DraftFolder {
  appendDraft(change: {
    workflowId: string;
    opening: Opening;
    draft: CanvasDraft;
    start?: DraftStart;
  }): Promise<unknown>;
  discardDraft(workflowId: string): Promise<unknown>;
}

/** Where a draft begins: the canvas as it was opened or last saved. */
interface Ground {
  workflowId: string;
  openingId: string;
  document: CanvasDocument;
  version: number;
  start: DraftStart;
}

/**
 * Hands on what changes on the canvas, so that nothing is lost when the application ends at once.
 * `reportChangesKept` hears whether that works.
 */
export function createDraftKeeper(
  canvas: Canvas,
  folder: DraftFolder,
  ground: Ground,
  reportChangesKept: (isKept: boolean) => void,
) {
  /** The canvas as the draft knows it; nothing before its first change, and after a failure. */
  let kept: CanvasState | undefined;
  /** Whether the draft took the latest of what it was given. */
  let isTaken = Promise.resolve(true);

  /** Whether everything on the canvas is kept now, in the project or in its draft. */
  async function keep(): Promise<boolean> {
    const now = canvas.getState();
    const { workflowId, version, start } = ground;
    if (now.version === version) return true;
    if (now.version === kept?.version) return isTaken;
    if (!start.base && now.nodes.length === 0) {
      if (kept) folder.discardDraft(workflowId).catch(() => {});
      kept = undefined;
      reportChangesKept(true);
      return true;
    }
    const before = kept;
    kept = now;
    isTaken = append(before, now);
    return isTaken;
  }

  async function append(before: CanvasState | undefined, now: CanvasState): Promise<boolean> {
    const { workflowId, openingId, document, start } = ground;
    try {
      await folder.appendDraft({
        workflowId,
        opening: { id: openingId, version: now.version },
        draft: draftOf(before ?? (start.isWhole ? EMPTY_DOCUMENT : document), now),
        ...(!before && { start }),
      });
      if (ground.openingId === openingId) reportChangesKept(true);
      return true;
    } catch (error) {
      const isOpen = ground.openingId === openingId;
      if (isOpen) kept = undefined;
      // The process that knew its beginning has ended.
      if ((error as { code?: string }).code === 'DRAFT_UNKNOWN') return keep();
      if (isOpen) reportChangesKept(false);
      console.warn('The draft could not be kept:', messageOf(error));
      return false;
    }
  }

  return {
    keep,

    begin(next: Ground) {
      ground = next;
      kept = undefined;
      reportChangesKept(true);
    },

    /** The draft goes on from the saved canvas. */
    saved(next: Ground) {
      ground = next;
      if (next.version === canvas.getState().version) reportChangesKept(true);
    },

    /** It is no longer certain what the project's file holds: the draft shall do without it. */
    keepWhole() {
      if (ground.start.isWhole) return keep();
      ground = { ...ground, start: { ...ground.start, isWhole: true } };
      kept = undefined;
      return keep();
    },
  };
}
