import type { KeptDraft, SavedState } from '../../shared/draft.ts';
import { messageOf } from '../../shared/failure.ts';
import type { WorkflowSaveResult } from '../../shared/library-documents.ts';
import { isMadeFrom, openingThatSaved, versionSavedBy } from '../../shared/opening.ts';
import type { CanvasDocument } from '../document/document.ts';
import { readDocument } from '../document/files/read-document.ts';
import { reuseNodes } from '../document/node-index.ts';
import type { Canvas } from '../document/store.ts';
import { resetSessionModelMemory } from '../models/model-memory.ts';
import { revisionOf } from './draft.ts';
import { createDraftKeeper } from './draft-keeper.ts';
import { joinChanges } from './join-changes.ts';
import { setLastWorkflowId } from './last-project.ts';
import { nodesOfNewerVersion, writeProject } from './project-file.ts';
import type { ProjectLibrary } from './project-library.ts';
import type { ProjectStore } from './project-state.ts';

interface Shown extends Partial<SavedState> {
  workflowId?: string;
  /** Nodes that this version can't show. They are saved again with the project. */
  hidden?: unknown[];
  /**
   * Whether the draft has to contain the whole canvas, since the project's file can't be used for it.
   */
  isWhole?: boolean;
}

/**
 * The ids for one opening of a canvas. Those of new projects are chosen here, so that repeating a failed
 * first save doesn't create a second project.
 */
const newOpening = (newWorkflowId: string = crypto.randomUUID()) => ({
  id: crypto.randomUUID() as string,
  newWorkflowId,
  copyWorkflowId: crypto.randomUUID() as string,
});

/** How many saves without an answer are remembered, beside the last one. */
const MOST_UNANSWERED = 9;

const isConflict = (error: unknown) => (error as { code?: string }).code === 'WORKFLOW_CONFLICT';

export type OpenCanvas = ReturnType<typeof createOpenCanvas>;

/** The open canvas with everything that its next save and its drafts need to know about the project. */
export function createOpenCanvas(canvas: Canvas, library: ProjectLibrary, store: ProjectStore) {
  let opening = newOpening();
  let lastSavedBy: string | undefined;
  /** The nodes that this version can't show. Each save adds them again. */
  let hiddenNodes: unknown[] = [];
  /** What was sent without an answer, by its version. The project may contain it. */
  let unanswered: { version: number; document: CanvasDocument }[] = [];
  const keeper = createDraftKeeper(
    canvas,
    library,
    draftBaseOf(canvas.getDocument(), 0),
    (isKept) => store.setState({ isKept }),
  );

  /** The project's id, which is fixed even before the first save. */
  function projectId() {
    return canvas.getState().workflowId ?? opening.newWorkflowId;
  }

  /** Whether the stored project was made from the state on which the canvas is based. */
  function isSourceOf(stored: Record<string, unknown>) {
    const { revision = 0 } = canvas.getState();
    return isMadeFrom({ revision, openingId: lastSavedBy }, stored);
  }

  async function save({ asCopy = false } = {}): Promise<WorkflowSaveResult | undefined> {
    // The draft comes first, so that later changes are added to it after this save.
    keeper.keep();
    const { openings, version, revision, workflowId } = canvas.getState();
    const document = canvas.getDocument();
    const isNew = asCopy || !workflowId;
    const id = asCopy ? opening.copyWorkflowId : projectId();
    // Stored before the answer, since the application may end before that.
    setLastWorkflowId(id, store.getState().accountId);
    store.setState({ isSaving: true });
    try {
      const written = writeProject(document);
      const result = await library.save({
        ...written,
        nodes: [...written.nodes, ...hiddenNodes],
        opening: { id: opening.id, version },
        id,
        ...(asCopy && { copyOf: workflowId }),
        ...(!isNew && { expectedRevision: revision, expectedOpening: lastSavedBy }),
      });
      if (openings !== canvas.getState().openings) return result;
      if (asCopy) opening.copyWorkflowId = crypto.randomUUID();
      lastSavedBy = opening.id;
      unanswered = [];
      canvas.saved({ workflowId: result.id, revision: result.revision, version });
      keeper.saved(draftBaseOf(document, version));
      store.setState({ lastSavedAt: Date.now(), trouble: undefined });
      return result;
    } catch (error) {
      const isRefused = isConflict(error);
      if (!isRefused) unanswered = [...unanswered.slice(-MOST_UNANSWERED), { version, document }];
      const trouble = isRefused && !asCopy ? await addOtherChanges(id, error) : error;
      if (!trouble) return await save();
      console.error('Failed to save workflow:', trouble);
      if (openings !== canvas.getState().openings) return undefined;
      // The project no longer contains this canvas, so all of it counts as unsaved.
      if (isRefused && !canvas.hasUnsavedChanges()) canvas.restore(canvas.getDocument());
      await keeper.keepWholeCanvas();
      if (openings !== canvas.getState().openings) return undefined;
      store.setState({
        trouble: {
          kind: isConflict(trouble) ? 'changed-elsewhere' : 'failed',
          message: messageOf(trouble),
        },
      });
      return undefined;
    } finally {
      store.setState({ isSaving: false });
    }
  }

  /**
   * Adds what another tab has saved meanwhile to the canvas, whose own changes stay unsaved. Answers the
   * error that prevents it: the conflict, if both have changed the same thing.
   */
  async function addOtherChanges(workflowId: string, conflict: unknown) {
    const { openings } = canvas.getState();
    let stored: Record<string, unknown>;
    try {
      stored = await library.load(workflowId);
    } catch (error) {
      return error;
    }
    if (openings !== canvas.getState().openings) return conflict;
    if (!isSourceOf(stored)) keeper.forgetSavedCanvas();
    const saved = keeper.savedCanvas();
    const known = versionSavedBy(opening.id, stored);
    const sent = unanswered.find(({ version }) => version === known)?.document;
    const theirs = readDocument(stored);
    const joined = saved && joinChanges(sent ?? saved, canvas.getDocument(), theirs);
    if (!joined) return conflict;
    lastSavedBy = openingThatSaved(stored)?.id;
    hiddenNodes = nodesOfNewerVersion(stored);
    canvas.adopt(joined, { workflowId, revision: revisionOf(stored) });
    canvas.restore(canvas.getDocument());
    const nodes = reuseNodes(canvas.getState().nodes, theirs.nodes);
    keeper.begin(draftBaseOf({ ...theirs, nodes }, canvas.getState().savedVersion));
    return undefined;
  }

  /** The base for the draft of the open canvas. */
  function draftBaseOf(document: CanvasDocument, version: number, isWhole = false) {
    const { workflowId, revision } = canvas.getState();
    const base = revision === undefined ? undefined : { revision, openingId: lastSavedBy };
    return {
      workflowId: projectId(),
      openingId: opening.id,
      saved: isWhole ? undefined : document,
      version,
      start: { base, isWhole: isWhole || !workflowId },
    };
  }

  function show(
    document: CanvasDocument,
    { hidden = [], openingId, isWhole, ...saved }: Shown = {},
    newWorkflowId?: string,
  ) {
    resetSessionModelMemory();
    const left = canvas.getState();
    const isEmptied = left.version > 0 && left.nodes.length === 0;
    // Otherwise this canvas, which was never a project, would come back at the next start.
    if (isEmptied && !left.workflowId) library.discardDraft(projectId()).catch(() => {});
    opening = newOpening(newWorkflowId);
    unanswered = [];
    lastSavedBy = openingId;
    canvas.open(document, saved);
    keeper.begin(draftBaseOf(document, 0, isWhole));
    hiddenNodes = hidden;
    store.setState({ trouble: undefined, lastSavedAt: undefined });
  }

  /** Shows what another tab has saved of the open project. There must be no unsaved changes. */
  function adopt(document: CanvasDocument, { hidden = [], revision = 0, openingId }: Shown) {
    lastSavedBy = openingId;
    hiddenNodes = hidden;
    canvas.adopt(document, { workflowId: projectId(), revision });
    keeper.begin(draftBaseOf(canvas.getDocument(), canvas.getState().version));
  }

  /** Restores unsaved changes from a draft. They stay unsaved, and belong to this opening from now on. */
  function restore(document: CanvasDocument, { openingId }: KeptDraft) {
    keeper.continue(openingId);
    canvas.restore(readDocument(writeProject(document)));
    return keeper.keep();
  }

  return {
    show,
    adopt,
    restore,
    save,

    isSourceOf,

    /** Whether the canvas is based on this saved state of the project. */
    isSavedAs({ workflowId, revision, openingId }: SavedState & { workflowId: string }) {
      const state = canvas.getState();
      return (
        workflowId === state.workflowId && revision === state.revision && openingId === lastSavedBy
      );
    },

    projectId,
    keep: keeper.keep,
  };
}
