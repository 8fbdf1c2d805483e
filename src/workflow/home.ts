import type { CanvasChange } from '../document/document.ts';
import { type CanvasState, canvas } from '../document/store.ts';
import { ensureWorkflowSaved, project } from './index.ts';
import { isMissing } from './project-library.ts';
import type { ChangesFor } from './stored-projects.ts';

/** The canvas to which something belongs that takes a while, such as an upload. */
export interface Home {
  /** Identifies the canvas among those that were opened. */
  openings: number;
  /** Its project, once the person has left it. Undefined if it was never saved. */
  workflowId?: string;
}

export const isHomeOpen = ({ openings }: Home) => openings === canvas.getState().openings;

/** The home after another canvas was opened, which may be that of the same project. */
export function followHome(home: Home, now: CanvasState, before: CanvasState): Home {
  const workflowId = home.openings === before.openings ? before.workflowId : home.workflowId;
  const isBack = workflowId !== undefined && workflowId === now.workflowId;
  return { workflowId, openings: isBack ? now.openings : home.openings };
}

/** Changes the canvas or, once the person has left it, its project. */
export async function changeHome(home: Home, changesFor: ChangesFor) {
  if (isHomeOpen(home)) canvas.edit(changesFor(canvas.getDocument()));
  else if (home.workflowId) {
    await project.changeStoredProject(home.workflowId, changesFor).catch((error) => {
      // The project may have been deleted. The media are in the history.
      if (!isMissing(error)) throw error;
    });
  }
}

/** Remembers the open canvas for words that are still to come. A new one is saved now, so that they get there. */
export function rememberProject() {
  const { openings } = canvas.getState();
  const saving = ensureWorkflowSaved();
  return {
    isOpen: () => isHomeOpen({ openings }),

    /** Changes the project after it was left. The person may have opened it again meanwhile. */
    async changeStored(change: CanvasChange) {
      await changeHome({ openings, workflowId: await saving }, () => [change]).catch(() => {});
    },
  };
}
