import { isNodeAtWork } from '../../shared/workflow-node.ts';
import type { Canvas } from '../document/store.ts';
import type { ProjectStore } from './project-state.ts';

const DRAFT_PAUSE_MS = 300;
const AUTOSAVE_MS = 5000;
const DRAWN_MS = 100;
/** A save of a large project would be felt in the middle of a movement. Its draft goes on meanwhile. */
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
    /** While somebody is asked whether to save, until the returned function is called. */
    holdAutosave() {
      questions += 1;
      return () => {
        questions -= 1;
      };
    },

    /** Keeps drafts and saves by itself, until the returned function ends it. */
    watch() {
      let draftTimer: ReturnType<typeof setTimeout> | undefined;
      let restTimer: ReturnType<typeof setTimeout> | undefined;
      let startTimer: ReturnType<typeof setTimeout> | undefined;
      let movedAt = 0;
      const noteMovement = () => {
        movedAt = Date.now();
      };
      const unsubscribe = canvas.subscribe((state, before) => {
        if (state.version !== before.version) {
          noteMovement();
          draftTimer ??= setTimeout(() => {
            draftTimer = undefined;
            keep();
          }, DRAFT_PAUSE_MS);
        }
        const working = (nodes: typeof state.nodes) => nodes.filter(isNodeAtWork).length;
        const hasStarted =
          state.nodes !== before.nodes &&
          state.openings === before.openings &&
          working(state.nodes) > working(before.nodes);
        if (hasStarted) startTimer ??= setTimeout(saveStarted, DRAWN_MS);
      });
      /** The window first shows what a press has started, which may be a thousand nodes. */
      const saveStarted = () => {
        startTimer = undefined;
        if (canvas.hasUnsavedChanges()) save();
      };
      const saveByItself = () => {
        const { trouble, isSaving } = store.getState();
        const isAllowed = !isSaving && !questions && trouble?.kind !== 'changed-elsewhere';
        if (isAllowed && canvas.hasUnsavedChanges()) save();
      };
      const saveAtRest = (since: number) => {
        const now = Date.now();
        const isMoving = now - movedAt < REST_MS && now - since < LONGEST_MOVEMENT_MS;
        restTimer = isMoving ? setTimeout(saveAtRest, REST_MS, since) : undefined;
        if (!isMoving) saveByItself();
      };
      const autosave = setInterval(() => {
        if (!restTimer) saveAtRest(Date.now());
      }, AUTOSAVE_MS);
      // The last moment before the window closes: nobody hears the answers.
      const leaveWindow = () => {
        keep();
        saveByItself();
      };
      window.addEventListener('pagehide', leaveWindow);
      // One that changes nothing yet, such as a frame that is drawn around cards.
      window.addEventListener('pointermove', noteMovement, { passive: true });
      return () => {
        window.removeEventListener('pagehide', leaveWindow);
        window.removeEventListener('pointermove', noteMovement);
        unsubscribe();
        clearTimeout(draftTimer);
        clearTimeout(restTimer);
        clearTimeout(startTimer);
        clearInterval(autosave);
      };
    },
  };
}
