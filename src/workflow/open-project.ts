import { EMPTY_DOCUMENT } from '../document/document.ts';
import { isDamaged, isMissing } from './project-library.ts';
import type { ProjectParts } from './project-parts.ts';
import type { ChangesFor, StoredProject } from './stored-projects.ts';

const DAMAGED =
  'The file of this project is damaged. It was left as it is: put a backup in its place, or delete it.';

const NOT_OPENED = 'The project could not be opened.';

const NOT_LEFT = 'The other project was not opened, since this canvas could not be saved first.';

/**
 * The result of opening a project. `unsaved` means that the previous one can't be saved and stays open,
 * `overtaken` that something else was opened meanwhile.
 */
type Opened = 'open' | 'unsaved' | 'overtaken' | 'gone' | 'damaged' | 'unreadable';

/** Opens projects. The open canvas is saved first. */
export function createProjectOpener(parts: ProjectParts) {
  const { canvas, library, tell, opened, saves, projects, requests } = parts;
  /** The last change to a project that may not be open. */
  let changing: Promise<unknown> = Promise.resolve();

  /**
   * Waits until nothing changes a stored project any more. The returned function tells whether that is
   * still so.
   */
  async function settle() {
    const { revision } = canvas.getState();
    const lastChange = changing;
    await lastChange;
    return () =>
      changing === lastChange &&
      canvas.getState().revision === revision &&
      !canvas.hasUnsavedChanges();
  }

  /** Opens a project and tells the person about problems, except for a missing project. */
  async function tryToOpen(
    workflowId: string,
    mayLeave: () => boolean = () => true,
  ): Promise<Opened> {
    const isAwaited = requests.begin();
    try {
      let found: StoredProject;
      let isSettled: () => boolean;
      do {
        if (!(await saves.saveAll())) return isAwaited() ? 'unsaved' : 'overtaken';
        isSettled = await settle();
        found = await projects.readToOpen(workflowId);
        // Changes made while the project was loading are saved too, and they may belong to the same
        // project.
      } while (isAwaited() && !isSettled());
      if (!isAwaited() || !mayLeave()) return 'overtaken';
      const { nodes, version, savedVersion } = canvas.getState();
      const isEmptied = version !== savedVersion && nodes.length === 0;
      if (isEmptied || !projects.isShown(found)) await projects.show(found);
      return 'open';
    } catch (error) {
      if (!isAwaited()) return 'overtaken';
      if (isMissing(error)) return 'gone';
      tellWhyNotOpened(error, tell);
      return isDamaged(error) ? 'damaged' : 'unreadable';
    }
  }

  return {
    tryToOpen,

    /**
     * Opens a project. Answers false when that has failed or when the open one can't be saved.
     * `mayLeave` is asked just before the open canvas is replaced.
     */
    async open(workflowId: string, mayLeave?: () => boolean) {
      const result = await tryToOpen(workflowId, mayLeave);
      if (result === 'gone') tell(NOT_OPENED);
      if (result === 'unsaved') tell(NOT_LEFT);
      return result === 'open';
    },

    async startNew() {
      const isAwaited = requests.begin();
      if (!(await saves.saveAll()) || !isAwaited()) return false;
      opened.show(EMPTY_DOCUMENT);
      return true;
    },

    /** Opens an empty canvas and discards the unsaved changes of the current one. */
    async discardAndStartNew() {
      const workflowId = opened.projectId();
      requests.begin();
      opened.show(EMPTY_DOCUMENT);
      await library.discardDraft(workflowId);
    },

    /**
     * Changes a project that the person may have left, such as for a late result. Changes run one after
     * the other.
     */
    changeStoredProject(workflowId: string, changesFor: ChangesFor) {
      const isOpen = () => canvas.getState().workflowId === workflowId;
      const change = changing.then(async () => {
        if (!isOpen()) await projects.change(workflowId, changesFor);
        // If the project was opened at the same time, it may have been read before the change.
        if (isOpen()) canvas.edit(changesFor(canvas.getDocument()));
      });
      changing = change.catch(() => {});
      return change;
    },
  };
}

export function tellWhyNotOpened(error: unknown, tell: (sentence: string) => void) {
  console.error('Failed to load workflow:', error);
  tell(isDamaged(error) ? DAMAGED : NOT_OPENED);
}
