import { isNodeAtWork } from '../../shared/workflow-node.ts';
import type { Canvas } from '../document/store.ts';
import type { ProjectStore } from './project-state.ts';

const DRAFT_PAUSE_MS = 300;
const AUTOSAVE_MS = 5000;
const DRAWN_MS = 100;
/**
 * Saving a large project could interrupt a movement on the canvas, so it waits for a pause. Drafts are
 * written meanwhile.
 */
const REST_MS = 500;
const LONGEST_MOVEMENT_MS = 30_000;

interface Autosaved {
  store: ProjectStore;
  keep(): unknown;
  save(): unknown;
}

export function createAutosave(canvas: Canvas, { store, keep, save }: Autosaved) {
  let questions = 0;

  return {
    /**
     * Pauses autosave while the person is asked about unsaved changes, until the returned function is
     * called.
     */
    holdAutosave() {
      questions += 1;
      return () => {
        questions -= 1;
      };
    },

    /** Writes drafts and saves automatically, until the returned function is called. */
    watch() {
      let draftTimer: ReturnType<typeof setTimeout> | undefined;
      let viewTimer: ReturnType<typeof setTimeout> | undefined;
      let restTimer: ReturnType<typeof setTimeout> | undefined;
      let startTimer: ReturnType<typeof setTimeout> | undefined;
      let movedAt = 0;
      const noteMovement = () => {
        movedAt = Date.now();
      };
      const unsubscribe = canvas.subscribe((state, before) => {
        if (state.version !== before.version) noteMovement();
        const isView = state.viewport !== before.viewport && state.nodes === before.nodes;
        if (isView) {
          // A draft would interrupt the movement, and the view alone isn't worth that.
          clearTimeout(viewTimer);
          viewTimer = setTimeout(keep, DRAFT_PAUSE_MS);
        } else if (state.version !== before.version) {
          draftTimer ??= setTimeout(() => {
            draftTimer = undefined;
            keep();
          }, DRAFT_PAUSE_MS);
        }
        const working = (nodes: typeof state.nodes) => nodes.filter(isNodeAtWork).length;
        const isSameCanvas = state.nodes !== before.nodes && state.openings === before.openings;
        const started = isSameCanvas ? working(state.nodes) - working(before.nodes) : 0;
        // Other tabs of a browser wait for the result as well.
        const isAwaitedElsewhere = started < 0 && !window.morlavex;
        if (started > 0 || isAwaitedElsewhere) {
          startTimer ??= setTimeout(saveStarted, DRAWN_MS);
        }
      });
      /**
       * Sends the draft, and the project a moment later. When a thousand nodes have changed, the window
       * can answer in between.
       */
      const keepAndThen = (saveProject: () => void) => {
        keep();
        return setTimeout(saveProject);
      };
      /** Saves new generations a moment later, so that the window first shows them. */
      const saveStarted = () => {
        startTimer = keepAndThen(() => {
          startTimer = undefined;
          if (canvas.hasUnsavedChanges()) save();
        });
      };
      const saveByItself = () => {
        const { trouble, isSaving } = store.getState();
        const isAllowed = !isSaving && !questions && trouble?.kind !== 'changed-elsewhere';
        if (isAllowed && canvas.hasUnsavedChanges()) save();
      };
      const saveAtRest = (since: number) => {
        const now = Date.now();
        const isMoving = now - movedAt < REST_MS && now - since < LONGEST_MOVEMENT_MS;
        restTimer = isMoving
          ? setTimeout(saveAtRest, REST_MS, since)
          : keepAndThen(() => {
              restTimer = undefined;
              saveByItself();
            });
      };
      const autosave = setInterval(() => {
        if (!restTimer) saveAtRest(Date.now());
      }, AUTOSAVE_MS);
      // The window is closing, so no answers can be awaited.
      const leaveWindow = () => {
        keep();
        saveByItself();
      };
      window.addEventListener('pagehide', leaveWindow);
      // Some movements change nothing until their end, such as drawing a selection box.
      window.addEventListener('pointermove', noteMovement, { passive: true });
      return () => {
        // The canvas may have crashed, with words that are not in the draft yet.
        keep();
        window.removeEventListener('pagehide', leaveWindow);
        window.removeEventListener('pointermove', noteMovement);
        unsubscribe();
        clearTimeout(draftTimer);
        clearTimeout(viewTimer);
        clearTimeout(restTimer);
        clearTimeout(startTimer);
        clearInterval(autosave);
      };
    },
  };
}
