import type { CanvasChange } from '../document/document.ts';
import { canvas } from '../document/store.ts';
import { ensureWorkflowSaved, project } from './index.ts';

/**
 * Remembers the open project for something that takes a while, such as the answer of a model, so that it
 * gets there although another project is open by then.
 */
export function rememberProject() {
  const { openings } = canvas.getState();
  const saving = ensureWorkflowSaved();
  return {
    isOpen: () => canvas.getState().openings === openings,

    /** Changes the project after it was left. The person may have opened it again meanwhile. */
    async changeStored(change: CanvasChange) {
      const workflowId = await saving;
      // If the project was deleted, there is nothing to change.
      if (workflowId) await project.changeStoredProject(workflowId, () => [change]).catch(() => {});
    },
  };
}
