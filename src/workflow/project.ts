import { EMPTY_DOCUMENT } from '../document/document.ts';
import type { Canvas } from '../document/store.ts';
import { createAutosave } from './autosave.ts';
import { createProjectOpener } from './open-project.ts';
import { createVersionChoice } from './other-version.ts';
import { writeProject } from './project-file.ts';
import type { ProjectLibrary } from './project-library.ts';
import { createProjectParts } from './project-parts.ts';
import { createAccountSwitch } from './switch-account.ts';

export type Project = ReturnType<typeof createProject>;

/**
 * Saves and opens projects. Nothing gets lost: changes are in a draft within half a second, or after the
 * end of a drag, and a canvas is saved before another one is opened.
 */
export function createProject(
  canvas: Canvas,
  library: ProjectLibrary,
  tell: (sentence: string) => void = () => {},
) {
  const parts = createProjectParts(canvas, library, tell);
  const { store, opened, saves } = parts;
  const opener = createProjectOpener(parts);

  return {
    store,
    save: saves.save,
    ...createAutosave(canvas, { store, keep: opened.keep, save: saves.save }),
    ...createAccountSwitch(parts),
    ...opener,
    ...createVersionChoice(parts),

    /** Creates a project without opening it, and answers its id. */
    async createEmpty(title: string, id: string = crypto.randomUUID()) {
      const project = writeProject({ ...EMPTY_DOCUMENT, title });
      return (await library.save({ ...project, id })).id;
    },

    /** The id of the open project, which is saved first if it is new. */
    async ensureWorkflowSaved() {
      return canvas.getState().workflowId ?? (await saves.save())?.id;
    },

    /** Deletes a project. Waits for running saves, since a later one would create it again. */
    remove: (workflowId: string) =>
      saves.enqueue(async () => {
        await library.remove(workflowId);
        const { accountId } = store.getState();
        if ((await library.getLastWorkflowId(accountId)) === workflowId) {
          library.clearLastWorkflowId(accountId);
        }
        if (canvas.getState().workflowId !== workflowId) return;
        // Deleting the nodes cancels their generations. Closing the project would let them run on.
        canvas.edit({ kind: 'remove', ids: canvas.getState().nodes.map(({ id }) => id) });
        await opener.discardAndStartNew();
      }),
  };
}
