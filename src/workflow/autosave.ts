import { isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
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

  function saveChanges() {
    if (canvas.hasUnsavedChanges()) save();
  }

  function saveByItself() {
    const { trouble, isSaving } = store.getState();
    if (!isSaving && !questions && trouble?.kind !== 'changed-elsewhere') saveChanges();
  }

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
      // When a thousand nodes have changed, the window can answer between the draft and the project.
      const generations = createDelay(saveChanges, 0);
      const project = createDelay(saveByItself, 0);
      const stops = [
        writeDrafts(canvas, keep),
        watchGenerations(canvas, () => {
          keep();
          generations.begin();
        }),
        watchPauses(canvas, () => {
          keep();
          project.begin();
        }),
        generations.stop,
        project.stop,
      ];
      // The window is closing, so no answers can be awaited.
      const leaveWindow = () => {
        keep();
        saveByItself();
      };
      window.addEventListener('pagehide', leaveWindow);
      return () => {
        // The canvas may have crashed, with words that are not in the draft yet.
        keep();
        window.removeEventListener('pagehide', leaveWindow);
        for (const stop of stops) stop();
      };
    },
  };
}

/**
 * Writes each change into the draft shortly after it was made, or after the drag that made it: with a
 * thousand selected nodes, each draft would hold them all.
 */
function writeDrafts(canvas: Canvas, keep: () => unknown) {
  let isDragging = false;
  const notePointer = ({ type, buttons }: PointerEvent) => {
    isDragging = type === 'pointermove' && buttons > 0;
  };
  const listening = new AbortController();
  const options = { signal: listening.signal, capture: true, passive: true };
  for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const)
    window.addEventListener(type, notePointer, options);
  const afterChange = createDelay(() => {
    if (isDragging) afterChange.begin();
    else keep();
  }, DRAFT_PAUSE_MS);
  const afterMovement = createDelay(keep, DRAFT_PAUSE_MS);
  const unsubscribe = canvas.subscribe((state, before) => {
    if (state.viewport !== before.viewport && state.nodes === before.nodes) {
      // A draft would interrupt the movement, and the view alone isn't worth that.
      afterMovement.stop();
      afterMovement.begin();
    } else if (state.version !== before.version) afterChange.begin();
  });
  return () => {
    listening.abort();
    unsubscribe();
    afterChange.stop();
    afterMovement.stop();
  };
}

const countAtWork = (nodes: readonly WorkflowNode[]) => nodes.filter(isNodeAtWork).length;

/** Calls back a moment after generations have started, so that the window first shows them. */
function watchGenerations(canvas: Canvas, onStart: () => void) {
  const afterDrawing = createDelay(onStart, DRAWN_MS);
  const unsubscribe = canvas.subscribe(({ nodes, openings }, before) => {
    if (nodes === before.nodes || openings !== before.openings) return;
    if (countAtWork(nodes) > countAtWork(before.nodes)) afterDrawing.begin();
  });
  return () => {
    unsubscribe();
    afterDrawing.stop();
  };
}

/** Calls back every few seconds, but not while something moves. */
function watchPauses(canvas: Canvas, onPause: () => void) {
  let dueAt = performance.now() + AUTOSAVE_MS;
  let movedAt = 0;
  const noteMovement = () => {
    movedAt = performance.now();
  };
  const timer = setInterval(() => {
    const now = performance.now();
    const isMoving = now - movedAt < REST_MS && now - dueAt < LONGEST_MOVEMENT_MS;
    if (now < dueAt || isMoving) return;
    dueAt = now + AUTOSAVE_MS;
    onPause();
  }, REST_MS);
  const unsubscribe = canvas.subscribe(({ version }, before) => {
    if (version !== before.version) noteMovement();
  });
  // Some movements change nothing until their end, such as drawing a selection box.
  window.addEventListener('pointermove', noteMovement, { passive: true });
  return () => {
    clearInterval(timer);
    unsubscribe();
    window.removeEventListener('pointermove', noteMovement);
  };
}

/** Does the work once, a while after the first `begin`. */
function createDelay(work: () => void, ms: number) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return {
    begin() {
      timer ??= setTimeout(() => {
        timer = undefined;
        work();
      }, ms);
    },
    stop() {
      clearTimeout(timer);
      timer = undefined;
    },
  };
}
