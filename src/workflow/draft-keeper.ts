import type { CanvasDraft, DraftStart } from '../../shared/draft.ts';
import { messageOf } from '../../shared/failure.ts';
import type { Opening } from '../../shared/opening.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../document/document.ts';
import type { Canvas, CanvasState } from '../document/store.ts';
import { draftOf, findReplaced } from './draft.ts';

export interface DraftFolder {
  appendDraft(change: {
    workflowId: string;
    opening: Opening;
    draft: CanvasDraft;
    start?: DraftStart;
  }): Promise<unknown>;
  /** With the id of an opening, that one's draft is removed too, even if another tab wrote it. */
  discardDraft(workflowId: string, openingId?: string): Promise<unknown>;
}

/** The state that a draft is based on: the canvas as it was opened or last saved. */
interface DraftBase {
  workflowId: string;
  openingId: string;
  /** The saved canvas. Undefined if it isn't known, since another version was saved in its place. */
  saved?: CanvasDocument;
  version: number;
  start: DraftStart;
}

/**
 * Writes the changes of the canvas into a draft, so that nothing is lost in a crash. `reportChangesKept`
 * is told whether that works.
 */
export function createDraftKeeper(
  canvas: Canvas,
  folder: DraftFolder,
  draftBase: DraftBase,
  reportChangesKept: (isKept: boolean) => void,
) {
  /** The canvas as the draft contains it. Undefined before the first change and after an error. */
  let kept: CanvasState | undefined;
  /** The parts of which the draft tells already what they were when the canvas was saved. */
  const told = new Set<string>();
  /** Whether the last write to the draft has worked. */
  let isTaken = Promise.resolve(true);

  /**
   * Writes the latest changes to the draft. Answers whether everything on the canvas is stored, in the
   * project or in the draft.
   */
  async function keep(): Promise<boolean> {
    const now = canvas.getState();
    if (now.version === draftBase.version) return true;
    if (now.version === kept?.version) return isTaken;
    // The draft still contains what was deleted, so that it comes back after a restart.
    if (now.nodes.length === 0) {
      reportChangesKept(true);
      return true;
    }
    const before = kept;
    kept = now;
    isTaken = append(before, now);
    return isTaken;
  }

  async function append(before: CanvasState | undefined, now: CanvasState): Promise<boolean> {
    const { workflowId, openingId, saved, start } = draftBase;
    if (!before) told.clear();
    const known = (!start.isWhole && saved) || EMPTY_DOCUMENT;
    try {
      await folder.appendDraft({
        workflowId,
        opening: { id: openingId, version: now.version },
        draft: {
          ...draftOf(before ?? known, now),
          replaced: saved && findReplaced(saved, now, told),
        },
        ...(!before && { start }),
      });
      if (draftBase.openingId === openingId) reportChangesKept(true);
      return true;
    } catch (error) {
      const isOpen = draftBase.openingId === openingId;
      if (isOpen) kept = undefined;
      // The backend that knew the start of the draft has restarted.
      if ((error as { code?: string }).code === 'DRAFT_UNKNOWN') return keep();
      if (isOpen) reportChangesKept(false);
      console.warn('The draft could not be kept:', messageOf(error));
      return false;
    }
  }

  return {
    keep,

    savedCanvas: () => draftBase.saved,

    /** Called when the project's file wasn't made from the saved canvas. */
    forgetSavedCanvas() {
      draftBase = { ...draftBase, saved: undefined };
      kept = undefined;
    },

    begin(next: DraftBase) {
      draftBase = next;
      kept = undefined;
      reportChangesKept(true);
    },

    /** Called when the changes from an earlier opening's draft are on the canvas. The next draft replaces it. */
    continue(openingId: string) {
      draftBase = { ...draftBase, start: { ...draftBase.start, continues: openingId } };
      kept = undefined;
    },

    /** Called after a save. The draft now starts from the saved canvas. */
    saved(next: DraftBase) {
      draftBase = next;
      told.clear();
      // The draft doesn't know yet that the canvas was emptied, so it begins anew.
      if (next.saved?.nodes.length === 0) kept = undefined;
      if (next.version === canvas.getState().version) reportChangesKept(true);
      else keep();
    },

    /**
     * Writes the whole canvas into the draft, since it isn't certain what the project's file contains.
     */
    keepWholeCanvas() {
      if (draftBase.start.isWhole) return keep();
      draftBase = { ...draftBase, start: { ...draftBase.start, isWhole: true } };
      kept = undefined;
      return keep();
    },
  };
}
