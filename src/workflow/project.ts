import { createStore } from 'zustand/vanilla';
import type { CanvasDraft } from '../../shared/draft.ts';
import { messageOf } from '../../shared/failure.ts';
import type { WorkflowSaveResult, WorkflowSummary } from '../../shared/library-documents.ts';
import { isNodeAtWork } from '../../shared/workflow-node.ts';
import type { CanvasDocument } from '../canvas/model/document.ts';
import type { Canvas } from '../canvas/store.ts';
import { resetSessionModelMemory } from '../generation/model-memory.ts';
import { applyDraft, draftOf } from './draft.ts';
import { clearLastWorkflowId, getLastWorkflowId, setLastWorkflowId } from './last-project.ts';
import { NEW_PROJECT, nodesOfNewerVersion, readProject, writeProject } from './project-file.ts';

/** The library as this page reaches it. */
export interface ProjectLibrary {
  save(project: Record<string, unknown>): Promise<WorkflowSaveResult>;
  load(workflowId: string): Promise<Record<string, unknown>>;
  loadPublic(workflowId: string): Promise<Record<string, unknown>>;
  recent(limit: number): Promise<WorkflowSummary[]>;
  remove(workflowId: string): Promise<unknown>;
  appendDraft(
    workflowId: string | undefined,
    version: number,
    draft: CanvasDraft,
  ): Promise<unknown>;
  readDraft(workflowId: string | undefined): Promise<CanvasDraft[]>;
  discardDraft(workflowId: string | undefined): Promise<unknown>;
}

export interface ProjectState {
  accountId: string | undefined;
  /** The account's canvas is on its way. */
  isOpening: boolean;
  isSaving: boolean;
  lastSavedAt: number | undefined;
  /** Why the canvas could not be saved; `changed-elsewhere` waits for a decision. */
  trouble: { kind: 'failed' | 'changed-elsewhere'; message: string } | undefined;
}

const DRAFT_PAUSE_MS = 300;
const AUTOSAVE_MS = 5000;
const PUBLIC = 'public:';
const HIDDEN_NODES =
  'Some nodes need a newer version of Morlavex. They stay in the project, but are not shown.';

interface Saved {
  workflowId?: string;
  revision?: number;
  /** Nodes that this version can't show. */
  hidden?: unknown[];
}

export type Project = ReturnType<typeof createProject>;

/**
 * Brings the open canvas to the library and back. Nothing of it is lost on the way: every change is
 * in a draft within half a second, and a canvas is saved before another takes its place.
 */
export function createProject(
  canvas: Canvas,
  library: ProjectLibrary,
  tell: (sentence: string) => void = () => {},
) {
  const store = createStore<ProjectState>(() => ({
    accountId: undefined,
    isOpening: false,
    isSaving: false,
    lastSavedAt: undefined,
    trouble: undefined,
  }));
  const { getState, setState } = store;
  let queue: Promise<unknown> = Promise.resolve();
  let opening = 0;
  let drafted = canvas.getState();
  /** They get back into the project with each save. */
  let hiddenNodes: unknown[] = [];

  /** One save at a time; the next one sends the revision that this one answers. */
  function save(): Promise<WorkflowSaveResult | undefined> {
    const { generation } = canvas.getState();
    const saving = queue.then(() =>
      generation === canvas.getState().generation ? saveNow() : undefined,
    );
    queue = saving;
    return saving;
  }

  async function saveNow(id = canvas.getState().workflowId) {
    const { generation, version, revision } = canvas.getState();
    setState({ isSaving: true });
    try {
      const written = writeProject(canvas.getDocument());
      const result = await library.save({
        ...written,
        nodes: [...written.nodes, ...hiddenNodes],
        draftVersion: version,
        ...(id && { id, expectedRevision: revision }),
      });
      if (generation !== canvas.getState().generation) return result;
      canvas.saved({ workflowId: result.id, revision: result.revision, version });
      setLastWorkflowId(result.id, getState().accountId);
      setState({ lastSavedAt: Date.now(), trouble: undefined });
      return result;
    } catch (error) {
      console.error('Failed to save workflow:', error);
      const isConflict = (error as { code?: string }).code === 'WORKFLOW_CONFLICT';
      if (generation === canvas.getState().generation) {
        setState({
          trouble: {
            kind: isConflict ? 'changed-elsewhere' : 'failed',
            message: messageOf(error),
          },
        });
      }
      return undefined;
    } finally {
      setState({ isSaving: false });
    }
  }

  /** Saves what is open before something else takes its place; false when that failed. */
  async function leave() {
    if (!canvas.hasUnsavedChanges()) return true;
    return Boolean(await save());
  }

  function show(document: CanvasDocument, { hidden = [], ...saved }: Saved = {}) {
    resetSessionModelMemory();
    canvas.open(document, saved);
    drafted = canvas.getState();
    hiddenNodes = hidden;
    setState({ trouble: undefined, lastSavedAt: undefined });
  }

  /** Changes that were never saved, because the application ended first, come back as unsaved. */
  async function showWithDraft(document: CanvasDocument, saved: Saved, isCurrent: () => boolean) {
    const drafts = await library.readDraft(saved.workflowId).catch(() => []);
    if (!isCurrent()) return false;
    show(document, saved);
    if (drafts.length === 0) return true;
    const restored = drafts.reduce(applyDraft, document);
    canvas.restore(readProject(writeProject(restored)));
    return true;
  }

  async function load(workflowId: string) {
    const isPublic = workflowId.startsWith(PUBLIC);
    const mine = ++opening;
    const isCurrent = () => mine === opening;
    const stored = isPublic
      ? await library.loadPublic(workflowId.slice(PUBLIC.length))
      : await library.load(workflowId);
    if (!isCurrent()) return false;
    const document = readProject(stored);
    const hidden = nodesOfNewerVersion(stored);
    if (hidden.length > 0) tell(HIDDEN_NODES);
    if (isPublic) {
      show(document, { hidden });
      return true;
    }
    const revision = typeof stored.revision === 'number' ? stored.revision : 0;
    if (!(await showWithDraft(document, { workflowId, revision, hidden }, isCurrent))) return false;
    setLastWorkflowId(workflowId, getState().accountId);
    return true;
  }

  async function openLastProject(accountId: string | undefined) {
    const mine = ++opening;
    const isCurrent = () => mine === opening;
    if (accountId) {
      const unsaved = await library.readDraft(undefined).catch(() => []);
      if (!isCurrent()) return;
      if (unsaved.length > 0) {
        await showWithDraft(NEW_PROJECT, {}, isCurrent);
        return;
      }
    }
    const last = getLastWorkflowId(accountId);
    if (last && (await load(last).catch(() => false))) return;
    if (getState().accountId !== accountId) return;
    const [newest] = await library.recent(1);
    if (newest?.id && getState().accountId === accountId) await load(newest.id);
  }

  const keepDraft = async () => {
    // The first save is about to name the canvas: what came after it belongs under that name.
    if (getState().isSaving && !canvas.getState().workflowId) await queue;
    const now = canvas.getState();
    if (now.generation !== drafted.generation || now.version === drafted.version) return;
    const before = drafted;
    drafted = now;
    try {
      await library.appendDraft(now.workflowId, now.version, draftOf(before, now));
    } catch (error) {
      console.warn('The draft could not be kept:', messageOf(error));
      if (drafted === now) drafted = before;
    }
  };

  /** Another account signed in, or nobody: its own last canvas takes the place of the open one. */
  async function switchAccount(accountId: string | undefined) {
    if (accountId === getState().accountId) return;
    opening += 1;
    setState({ accountId, isOpening: true });
    show(NEW_PROJECT);
    try {
      if (accountId) await openLastProject(accountId);
    } catch (error) {
      console.error('Failed to restore last workflow:', error);
    } finally {
      if (getState().accountId === accountId) setState({ isOpening: false });
    }
  }

  return {
    store,
    save,
    switchAccount,

    /** Before the account signs out. What can't be saved waits in its draft. */
    async putAway() {
      await keepDraft();
      await leave();
      await switchAccount(undefined);
    },

    /** Opens another project; false when it can't be opened or the open one can't be saved. */
    async open(workflowId: string) {
      if (!(await leave())) return false;
      try {
        return await load(workflowId);
      } catch (error) {
        console.error('Failed to load workflow:', error);
        tell('The project could not be opened.');
        return false;
      }
    },

    async startNew() {
      if (!(await leave())) return false;
      opening += 1;
      show(NEW_PROJECT);
      return true;
    },

    /** An empty canvas in place of one whose changes nobody wants. */
    async discardAndStartNew() {
      const { workflowId } = canvas.getState();
      opening += 1;
      show(NEW_PROJECT);
      await library.discardDraft(workflowId);
    },

    /** The id under which the open canvas is saved, for whatever refers to it. */
    async ensureWorkflowSaved() {
      return canvas.getState().workflowId ?? (await save())?.id;
    },

    async remove(workflowId: string) {
      const isOpen = canvas.getState().workflowId === workflowId;
      await library.remove(workflowId);
      const { accountId } = getState();
      if (isOpen || getLastWorkflowId(accountId) === workflowId) clearLastWorkflowId(accountId);
      if (!isOpen) return;
      opening += 1;
      show(NEW_PROJECT);
    },

    /** After somebody else changed the project: theirs, or ours beside it. */
    async resolveConflict(choice: 'reload' | 'copy') {
      const { workflowId } = canvas.getState();
      if (choice === 'copy') {
        const { title } = canvas.getState();
        canvas.edit({ kind: 'title', title: `${title} (copy)` });
        const saving = queue.then(() => saveNow(''));
        queue = saving;
        const isCopied = Boolean(await saving);
        if (isCopied) await library.discardDraft(workflowId);
        else canvas.edit({ kind: 'title', title });
        return isCopied;
      }
      await library.discardDraft(workflowId);
      return workflowId ? load(workflowId).catch(() => false) : false;
    },

    /** Keeps drafts and saves by itself, until the returned function ends it. */
    watch() {
      let draftTimer: ReturnType<typeof setTimeout> | undefined;
      const unsubscribe = canvas.subscribe((state, before) => {
        if (state.version !== before.version) {
          draftTimer ??= setTimeout(() => {
            draftTimer = undefined;
            keepDraft();
          }, DRAFT_PAUSE_MS);
        }
        const working = (nodes: typeof state.nodes) => nodes.filter(isNodeAtWork).length;
        const hasStarted =
          state.nodes !== before.nodes &&
          state.generation === before.generation &&
          working(state.nodes) > working(before.nodes);
        if (hasStarted) save();
      });
      const autosave = setInterval(() => {
        const { trouble, isSaving } = getState();
        if (canvas.hasUnsavedChanges() && !isSaving && trouble?.kind !== 'changed-elsewhere')
          save();
      }, AUTOSAVE_MS);
      // The last moment before the window closes.
      window.addEventListener('pagehide', keepDraft);
      return () => {
        window.removeEventListener('pagehide', keepDraft);
        unsubscribe();
        clearTimeout(draftTimer);
        clearInterval(autosave);
      };
    },
  };
}
