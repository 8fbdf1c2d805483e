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

export type Project = ReturnType<typeof createProject>;

/**
 * How it went. `unsaved`: the one before can't be saved, and stays. `overtaken`: something else was
 * wished for meanwhile.
 */
type Opened = 'open' | 'unsaved' | 'overtaken' | 'gone' | 'damaged' | 'unreadable';

/**
 * Brings the open canvas to the library and back. Nothing of it is lost on the way: every change is
 * in a draft within half a second, and a canvas is saved before another takes its place.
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

  /** One save at a time; the next one sends the revision that this one answers. */
  function save(): Promise<WorkflowSaveResult | undefined> {
    const { openings } = canvas.getState();
    const saving = queue.then(() =>
      openings === canvas.getState().openings ? opened.save() : undefined,
    );
    queue = saving;
    return saving;
  }

  /** What the canvas is to show next: of several wishes that overlap, the latest counts. */
  function takeTurn() {
    const mine = ++turns;
    return () => mine === turns;
  }

  /** Saves what is open before something else takes its place; false when that failed. */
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

  /** Says itself what is wrong with a project, unless there is none. */
  async function tryToOpen(
    workflowId: string,
    mayLeave: () => boolean = () => true,
  ): Promise<Opened> {
    const isAwaited = takeTurn();
    try {
      let found: StoredProject;
      let revision: number | undefined;
      do {
        if (!(await leave())) return isAwaited() ? 'unsaved' : 'overtaken';
        revision = canvas.getState().revision;
        found = await projects.read(workflowId);
        // What was drawn while it was on its way is saved as well, and perhaps belongs to it.
      } while (
        isAwaited() &&
        (canvas.hasUnsavedChanges() || canvas.getState().revision !== revision)
      );
      if (!isAwaited() || !mayLeave()) return 'overtaken';
      if (!projects.isShown(found)) await projects.show(found);
      return 'open';
    } catch (error) {
      if (isMissing(error)) return 'gone';
      tellWhyNotOpened(error);
      return isDamaged(error) ? 'damaged' : 'unreadable';
    }
  }

  /** An empty canvas in place of the open one, of which nothing is kept but its last save. */
  async function discardOpen() {
    const workflowId = opened.projectId();
    takeTurn();
    show(EMPTY_DOCUMENT);
    await library.discardDraft(workflowId);
  }

  /** Another account signed in, or nobody: its own last canvas takes the place of the open one. */
  async function switchAccount(accountId: string | undefined) {
    if (accountId === getState().accountId) return;
    const isAwaited = takeTurn();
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

  /** False when the latest changes are only in this window: not even a draft has them. */
  async function bringToSafety() {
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

    /** Before the account signs out; false when it is to stay. */
    async putAway() {
      const isLeaving = (await bringToSafety()) || (await askAboutLoss());
      if (isLeaving) await switchAccount(undefined);
      return isLeaving;
    },

    bringToSafety,

    tryToOpen,

    /**
     * Opens another project; false when it can't be opened or the open one can't be saved. Whoever asks
     * for somebody else looks once more, just before, whether the open one `mayLeave`.
     */
    async open(workflowId: string, mayLeave?: () => boolean) {
      const opened = await tryToOpen(workflowId, mayLeave);
      if (opened === 'gone') tell(NOT_OPENED);
      return opened === 'open';
    },

    async startNew() {
      const isAwaited = takeTurn();
      if (!(await leave()) || !isAwaited()) return false;
      show(EMPTY_DOCUMENT);
      return true;
    },

    discardAndStartNew: discardOpen,

    /** The id of a new project that waits in the library; the open one stays. */
    async createEmpty(title: string, id: string = crypto.randomUUID()) {
      const project = writeProject({ ...EMPTY_DOCUMENT, title });
      return (await library.save({ ...project, id })).id;
    },

    /** The id under which the open canvas is saved, for whatever refers to it. */
    async ensureWorkflowSaved() {
      return canvas.getState().workflowId ?? (await save())?.id;
    },

    /** For what comes after its project was left, or left and opened again. One change at a time. */
    changeLeft(workflowId: string, changesFor: ChangesFor) {
      const isOpen = () => canvas.getState().workflowId === workflowId;
      const change = changing.then(async () => {
        if (!isOpen()) await projects.change(workflowId, changesFor);
        // It may have been read for the canvas just before its draft learned of the change.
        if (isOpen()) canvas.edit(changesFor(canvas.getDocument()));
      });
      changing = change.catch(() => {});
      return change;
    },

    async remove(workflowId: string) {
      // In line with the saves: one that came later would bring the project back.
      const removing = queue.then(async () => {
        await library.remove(workflowId);
        const { accountId } = getState();
        if (getLastWorkflowId(accountId) === workflowId) clearLastWorkflowId(accountId);
        if (canvas.getState().workflowId !== workflowId) return;
        // Deleted cards, unlike those of a closed project, give up what is being made for them.
        canvas.edit({ kind: 'remove', ids: canvas.getState().nodes.map(({ id }) => id) });
        await discardOpen();
      });
      queue = removing.catch(() => {});
      await removing;
    },

    /** After somebody else changed the project: theirs, or ours beside it. */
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
      const isAwaited = takeTurn();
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
