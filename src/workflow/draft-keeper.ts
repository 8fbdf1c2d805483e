import type { CanvasDraft, DraftStart } from '../../shared/draft.ts';
import { messageOf } from '../../shared/failure.ts';
import type { Opening } from '../../shared/opening.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../document/document.ts';
import type { Canvas } from '../document/store.ts';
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

/** The state that a draft is based on: the canvas as it was opened or last saved. */
interface DraftBase {
  workflowId: string;
  openingId: string;
  saved: CanvasDocument;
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
  let kept: { version: number; document: CanvasDocument } | undefined;
  /** Whether the last write to the draft has worked. */
  let isTaken = Promise.resolve(true);

  /**
   * Writes the latest changes to the draft. Answers whether everything on the canvas is stored, in the
   * project or in the draft.
   */
  async function keep(): Promise<boolean> {
    const { version } = canvas.getState();
    if (version === draftBase.version) return true;
    if (version === kept?.version) return isTaken;
    const document = canvas.getDocument();
    // The draft still contains what was deleted, so that it comes back after a restart.
    if (document.nodes.length === 0) {
      reportChangesKept(true);
      return true;
    }
    const before = kept?.document;
    kept = { version, document };
    isTaken = append(before, kept);
    return isTaken;
  }

  async function append(
    before: CanvasDocument | undefined,
    { version, document }: NonNullable<typeof kept>,
  ): Promise<boolean> {
    const { workflowId, openingId, saved, start } = draftBase;
    const known = start.isWhole ? EMPTY_DOCUMENT : saved;
    try {
      await folder.appendDraft({
        workflowId,
        opening: { id: openingId, version },
        draft: draftOf(before ?? known, document),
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

    begin(next: DraftBase) {
      draftBase = next;
      kept = undefined;
      reportChangesKept(true);
    },

    /** Called after a save. The draft now starts from the saved canvas. */
    saved(next: DraftBase) {
      draftBase = next;
      // The draft doesn't know yet that the canvas was emptied, so it begins anew.
      if (next.saved.nodes.length === 0) kept = undefined;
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
