import { tellWhyNotOpened } from './open-project.ts';
import type { ProjectParts } from './project-parts.ts';

/** Handles versions of the open project that another tab or window has saved. */
export function createVersionChoice(parts: ProjectParts) {
  const { canvas, library, tell, store, opened, saves, projects, requests } = parts;

  /** Saves the canvas as a project of its own. Answers whether that has succeeded. */
  async function saveCopy() {
    const { workflowId, title } = canvas.getState();
    canvas.edit({ kind: 'title', title: `${title} (copy)` });
    const isCopied = Boolean(await saves.enqueue(() => opened.save({ asCopy: true })));
    if (isCopied && workflowId) await library.discardDraft(workflowId);
    if (!isCopied) canvas.edit({ kind: 'title', title });
    return isCopied;
  }

  /** Opens the saved version and discards the changes in this window. */
  async function reload() {
    const { workflowId } = canvas.getState();
    if (!workflowId) return false;
    const isAwaited = requests.begin();
    try {
      const theirs = await projects.read(workflowId, { withDraft: false });
      if (!isAwaited()) return false;
      await projects.show(theirs);
    } catch (error) {
      if (isAwaited()) tellWhyNotOpened(error, tell);
      return false;
    }
    await library.discardDraft(workflowId);
    return true;
  }

  let choosing: Promise<boolean> | undefined;

  return {
    /**
     * Shows what another tab has saved of the open project, and answers whether it has. If both have
     * changed the same thing, the person is asked which version to keep.
     */
    loadNewerVersion() {
      const { workflowId, openings } = canvas.getState();
      const isOpen = () => openings === canvas.getState().openings;
      // Waits for running saves, since their revision is no news.
      return saves.enqueue(async () => {
        if (!workflowId || !isOpen() || store.getState().trouble) return false;
        if (canvas.hasUnsavedChanges()) {
          const { revision = 0 } = canvas.getState();
          const result = await opened.save();
          // A save adds one to the revision. More means that another tab's changes came in with it.
          if (result) return result.revision > revision + 1;
          return store.getState().trouble?.kind === 'changed-elsewhere';
        }
        const found = await projects.read(workflowId, { withDraft: false });
        if (!isOpen() || canvas.hasUnsavedChanges() || projects.isShown(found)) return false;
        if (projects.isMadeFromCanvas(found)) {
          projects.adopt(found);
          return true;
        }
        // The refused save asks which of the two to keep.
        await opened.save();
        return true;
      });
    },

    /**
     * Resolves a conflict after the project was changed somewhere else: opens that version, or saves
     * this one as a copy. Whatever is chosen while that is under way is ignored.
     */
    resolveConflict(choice: 'reload' | 'copy') {
      choosing ??= (choice === 'copy' ? saveCopy() : reload()).finally(() => {
        choosing = undefined;
      });
      return choosing;
    },
  };
}
