import type { WorkflowSaveResult } from '../../shared/library-documents.ts';
import type { Canvas } from '../document/store.ts';
import type { OpenCanvas } from './open-canvas.ts';

/** Saves the open canvas. Saves run one after the other, since each needs the previous one's revision. */
export function createSaveQueue(canvas: Canvas, opened: OpenCanvas) {
  let last: Promise<unknown> = Promise.resolve();

  /** Runs a step after all saves that were asked for. Later ones wait for the step. */
  function enqueue<Result>(step: () => Result | Promise<Result>): Promise<Result> {
    const turn = last.then(step);
    last = turn.catch(() => {});
    return turn;
  }

  function save(): Promise<WorkflowSaveResult | undefined> {
    const { openings } = canvas.getState();
    return enqueue(() => (openings === canvas.getState().openings ? opened.save() : undefined));
  }

  return {
    enqueue,
    save,
    /** Saves until nothing is left to save. Answers false when that has failed. */
    async saveAll() {
      while (canvas.hasUnsavedChanges()) {
        if (!(await save())) return false;
      }
      await opened.keep();
      return true;
    },
  };
}
