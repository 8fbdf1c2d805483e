import type { WorkflowSaveResult } from '../../shared/library-documents.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import type { Canvas } from '../document/store.ts';
import { createAutosave } from './autosave.ts';
import { createLastCanvas } from './last-canvas.ts';
import { clearLastWorkflowId, getLastWorkflowId, takeEmptyStart } from './last-project.ts';
import { createOpenCanvas } from './open-canvas.ts';
import { writeProject } from './project-file.ts';
import { isDamaged, isMissing, type ProjectLibrary } from './project-library.ts';
import { createProjectStore } from './project-state.ts';
import { type ChangesFor, createStoredProjects, type StoredProject } from './stored-projects.ts';

const DAMAGED =
  'The file of this project is damaged. It was left as it is: put a backup in its place, or delete it.';

const NOT_OPENED = 'The project could not be opened.';

const NOT_LEFT = 'The other project was not opened, since this canvas could not be saved first.';

export type Project = ReturnType<typeof createProject>;

/**
 * The result of opening a project. `unsaved` means that the previous one can't be saved and stays open,
 * `overtaken` that something else was opened meanwhile.
 */
type Opened = 'open' | 'unsaved' | 'overtaken' | 'gone' | 'damaged' | 'unreadable';

/**
 * Saves and opens projects. Nothing gets lost: changes are in a draft within half a second, and a canvas
 * is saved before another one is opened.
 */
export function createProject(
  canvas: Canvas,
  library: ProjectLibrary,
  tell: (sentence: string) => void = () => {},
) {
  const store = createProjectStore();
  const { getState, setState } = store;
  const opened = createOpenCanvas(canvas, library, store);
  const { show, keep } = opened;
  const projects = createStoredProjects(library, opened, store, tell);
  const openLastCanvas = createLastCanvas(canvas, library, opened, projects, tell);
  let queue: Promise<unknown> = Promise.resolve();
  let turns = 0;
  let changing: Promise<unknown> = Promise.resolve();

  /**
   * Saves the canvas. Saves run one after the other, since each needs the revision from the previous
   * answer.
   */
  function save(): Promise<WorkflowSaveResult | undefined> {
    const { openings } = canvas.getState();
    const saving = queue.then(() =>
      openings === canvas.getState().openings ? opened.save() : undefined,
    );
    queue = saving;
    return saving;
  }

  /**
   * Registers a request to open something. The returned function tells whether it is still the latest
   * one.
   */
  function claimNextOpening() {
    const mine = ++turns;
    return () => mine === turns;
  }

  /** Saves the open canvas before another one is opened. Answers false when that has failed. */
  async function leave() {
    while (canvas.hasUnsavedChanges()) {
      if (!(await save())) return false;
    }
    await keep();
    return true;
  }

  function tellWhyNotOpened(error: unknown) {
    console.error('Failed to load workflow:', error);
    tell(isDamaged(error) ? DAMAGED : NOT_OPENED);
  }

  /** Opens a project and tells the person about problems, except for a missing project. */
  async function tryToOpen(
    workflowId: string,
    mayLeave: () => boolean = () => true,
  ): Promise<Opened> {
    const isAwaited = claimNextOpening();
    try {
      let found: StoredProject;
      let revision: number | undefined;
      let lastChange: Promise<unknown>;
      do {
        if (!(await leave())) return isAwaited() ? 'unsaved' : 'overtaken';
        revision = canvas.getState().revision;
        lastChange = changing;
        await lastChange;
        found = await projects.readToOpen(workflowId);
        // Changes made while the project was loading are saved too, and they may belong to the same
        // project.
      } while (
        isAwaited() &&
        (canvas.hasUnsavedChanges() ||
          canvas.getState().revision !== revision ||
          changing !== lastChange)
      );
      if (!isAwaited() || !mayLeave()) return 'overtaken';
      const { nodes, version, savedVersion } = canvas.getState();
      const isEmptied = version !== savedVersion && nodes.length === 0;
      if (isEmptied || !projects.isShown(found)) await projects.show(found);
      return 'open';
    } catch (error) {
      if (isMissing(error)) return 'gone';
      tellWhyNotOpened(error);
      return isDamaged(error) ? 'damaged' : 'unreadable';
    }
  }

  /** Opens an empty canvas and discards the unsaved changes of the current one. */
  async function discardOpen() {
    const workflowId = opened.projectId();
    claimNextOpening();
    show(EMPTY_DOCUMENT);
    await library.discardDraft(workflowId);
  }

  /** Opens the last canvas of another account, or an empty one after signing out. */
  async function switchAccount(accountId: string | undefined) {
    if (accountId === getState().accountId) return;
    const isAwaited = claimNextOpening();
    setState({ accountId, isOpening: true, hadCanvas: undefined, decideOnLoss: undefined });
    show(EMPTY_DOCUMENT);
    let hadCanvas: boolean | undefined;
    try {
      if (accountId && !takeEmptyStart()) hadCanvas = await openLastCanvas(accountId, isAwaited);
    } catch (error) {
      console.error('Failed to restore last workflow:', error);
    } finally {
      if (getState().accountId === accountId) setState({ isOpening: false, hadCanvas });
    }
  }

  /** Saves everything. Answers false when the latest changes exist only in this window. */
  async function storeAllChanges() {
    await leave();
    return keep();
  }

  const askAboutLoss = () =>
    new Promise<boolean>((decide) => {
      const decideOnLoss = (isAccepted: boolean) => {
        setState({ decideOnLoss: undefined });
        decide(isAccepted);
      };
      setState({ decideOnLoss });
    });

  return {
    store,
    save,
    ...createAutosave(canvas, { store, keep, save }),
    switchAccount,

    /** Called before signing out. Answers false when the person wants to stay. */
    async prepareSignOut() {
      const isLeaving = (await storeAllChanges()) || (await askAboutLoss());
      if (isLeaving) await switchAccount(undefined);
      return isLeaving;
    },

    storeAllChanges,

    tryToOpen,

    /**
     * Opens a project. Answers false when that has failed or when the open one can't be saved.
     * `mayLeave` is asked just before the open canvas is replaced.
     */
    async open(workflowId: string, mayLeave?: () => boolean) {
      const opened = await tryToOpen(workflowId, mayLeave);
      if (opened === 'gone') tell(NOT_OPENED);
      if (opened === 'unsaved') tell(NOT_LEFT);
      return opened === 'open';
    },

    async startNew() {
      const isAwaited = claimNextOpening();
      if (!(await leave()) || !isAwaited()) return false;
      show(EMPTY_DOCUMENT);
      return true;
    },

    discardAndStartNew: discardOpen,

    /** Creates a project without opening it, and answers its id. */
    async createEmpty(title: string, id: string = crypto.randomUUID()) {
      const project = writeProject({ ...EMPTY_DOCUMENT, title });
      return (await library.save({ ...project, id })).id;
    },

    /**
     * Shows what another tab has saved of the open project, and answers whether it has. If both have
     * changed it, the person is asked which version to keep.
     */
    loadNewerVersion() {
      const { workflowId, openings } = canvas.getState();
      const isOpen = () => openings === canvas.getState().openings;
      // Waits for running saves, since their revision is no news.
      const looking = queue.then(async () => {
        if (!workflowId || !isOpen() || getState().trouble) return false;
        if (canvas.hasUnsavedChanges()) {
          await opened.save();
          return getState().trouble?.kind === 'changed-elsewhere';
        }
        const found = await projects.read(workflowId, { withDraft: false });
        if (!isOpen() || canvas.hasUnsavedChanges() || projects.isShown(found)) return false;
        projects.adopt(found);
        return true;
      });
      queue = looking.catch(() => {});
      return looking;
    },

    /** The id of the open project, which is saved first if it is new. */
    async ensureWorkflowSaved() {
      return canvas.getState().workflowId ?? (await save())?.id;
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

    async remove(workflowId: string) {
      // Waits for running saves, since one that came later would create the project again.
      const removing = queue.then(async () => {
        await library.remove(workflowId);
        const { accountId } = getState();
        if (getLastWorkflowId(accountId) === workflowId) clearLastWorkflowId(accountId);
        if (canvas.getState().workflowId !== workflowId) return;
        // Deleting the nodes cancels their generations. Closing the project would let them run on.
        canvas.edit({ kind: 'remove', ids: canvas.getState().nodes.map(({ id }) => id) });
        await discardOpen();
      });
      queue = removing.catch(() => {});
      await removing;
    },

    /**
     * Resolves a conflict after the project was changed somewhere else: opens that version, or saves
     * this one as a copy.
     */
    async resolveConflict(choice: 'reload' | 'copy') {
      const { workflowId } = canvas.getState();
      if (choice === 'copy') {
        const { title } = canvas.getState();
        canvas.edit({ kind: 'title', title: `${title} (copy)` });
        const saving = queue.then(() => opened.save({ asCopy: true }));
        queue = saving;
        const isCopied = Boolean(await saving);
        if (isCopied && workflowId) await library.discardDraft(workflowId);
        if (!isCopied) canvas.edit({ kind: 'title', title });
        return isCopied;
      }
      if (!workflowId) return false;
      const isAwaited = claimNextOpening();
      try {
        const theirs = await projects.read(workflowId, { withDraft: false });
        if (!isAwaited()) return false;
        await projects.show(theirs);
      } catch (error) {
        tellWhyNotOpened(error);
        return false;
      }
      await library.discardDraft(workflowId);
      return true;
    },
  };
}
