import { messageOf } from '../../shared/failure.ts';
import { tellWhyNotOpened } from './open-project.ts';
import type { ProjectParts } from './project-parts.ts';

/**
 * Handles versions of the open project that another application or computer has saved. Nothing is joined:
 * the person decides which version to open.
 */
export function createVersionChoice(parts: ProjectParts) {
  const { canvas, library, tell, store, opened, saves, projects, requests } = parts;

  const isChangedElsewhere = () => store.getState().trouble?.kind === 'changed-elsewhere';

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
  let looking: Promise<void> | undefined;

  async function compare() {
    const { workflowId, openings } = canvas.getState();
    if (!workflowId || store.getState().trouble) return;
    const found = await projects.read(workflowId, { withDraft: false });
    const isOpen = openings === canvas.getState().openings;
    // The save is refused, which asks the person.
    if (isOpen && !projects.isShown(found)) await opened.save();
  }

  /** Compares the open project with its file. If another version was saved there, the person is asked. */
  function lookForOtherVersion() {
    // Waits for running saves, since their revision is no news.
    looking ??= saves
      .enqueue(compare)
      .catch((error) =>
        console.warn('The project could not be compared with its file:', messageOf(error)),
      )
      .finally(() => {
        looking = undefined;
      });
    return looking;
  }

  return {
    isChangedElsewhere,
    lookForOtherVersion,

    /** The running comparison, for what must not be done to an outdated project. */
    currentLook: () => looking,

    /** Looks whenever the window comes to the front, until the returned function is called. */
    watchFront() {
      const watching = new AbortController();
      const { signal } = watching;
      const look = () => {
        if (document.visibilityState !== 'hidden') lookForOtherVersion();
      };
      window.addEventListener('focus', look, { signal });
      document.addEventListener('visibilitychange', look, { signal });
      return () => watching.abort();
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
