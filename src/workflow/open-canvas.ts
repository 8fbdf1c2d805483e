import type { SavedState } from '../../shared/draft.ts';
import { messageOf } from '../../shared/failure.ts';
import type { WorkflowSaveResult } from '../../shared/library-documents.ts';
import type { CanvasDocument } from '../document/document.ts';
import { readDocument } from '../document/files/read-document.ts';
import type { Canvas } from '../document/store.ts';
import { resetSessionModelMemory } from '../models/model-memory.ts';
import { createDraftKeeper } from './draft-keeper.ts';
import { setLastWorkflowId } from './last-project.ts';
import { writeProject } from './project-file.ts';
import type { ProjectLibrary } from './project-library.ts';
import type { ProjectStore } from './project-state.ts';

interface Shown extends Partial<SavedState> {
  workflowId?: string;
  /** Nodes that this version can't show. */
  hidden?: unknown[];
  /** The draft shall do without the project's file. */
  isWhole?: boolean;
}

/**
 * What is on the canvas until something else takes its place. Projects that are yet to be made have
 * their ids already here: a first save that is repeated makes no second one.
 */
const newOpening = (newWorkflowId: string = crypto.randomUUID()) => ({
  id: crypto.randomUUID() as string,
  newWorkflowId,
  copyWorkflowId: crypto.randomUUID() as string,
});

export type OpenCanvas = ReturnType<typeof createOpenCanvas>;

/** What is on the screen, with all that its next save and its drafts have to know of its project. */
export function createOpenCanvas(canvas: Canvas, library: ProjectLibrary, store: ProjectStore) {
  let opening = newOpening();
  let lastSavedBy: string | undefined;
  /** They get back into the project with each save. */
  let hiddenNodes: unknown[] = [];
  const keeper = createDraftKeeper(canvas, library, groundOf(canvas.getDocument(), 0), (isKept) =>
    store.setState({ isKept }),
  );

  /** Certain before the first save. */
  function projectId() {
    return canvas.getState().workflowId ?? opening.newWorkflowId;
  }

  async function save({ asCopy = false } = {}): Promise<WorkflowSaveResult | undefined> {
    // First of all: what comes later is then a draft on top of this save.
    keeper.keep();
    const { openings, version, revision, workflowId } = canvas.getState();
    const document = canvas.getDocument();
    const isNew = asCopy || !workflowId;
    const id = asCopy ? opening.copyWorkflowId : projectId();
    // Before the answer, which may never come.
    setLastWorkflowId(id, store.getState().accountId);
    store.setState({ isSaving: true });
    try {
      const written = writeProject(document);
      const result = await library.save({
        ...written,
        nodes: [...written.nodes, ...hiddenNodes],
        opening: { id: opening.id, version },
        id,
        ...(!isNew && { expectedRevision: revision, expectedOpening: lastSavedBy }),
      });
      if (openings !== canvas.getState().openings) return result;
      if (asCopy) opening.copyWorkflowId = crypto.randomUUID();
      lastSavedBy = opening.id;
      canvas.saved({ workflowId: result.id, revision: result.revision, version });
      keeper.saved(groundOf(document, version));
      store.setState({ lastSavedAt: Date.now(), trouble: undefined });
      return result;
    } catch (error) {
      console.error('Failed to save workflow:', error);
      if (openings !== canvas.getState().openings) return undefined;
      const isConflict = (error as { code?: string }).code === 'WORKFLOW_CONFLICT';
      await keeper.keepWhole();
      if (openings !== canvas.getState().openings) return undefined;
      store.setState({
        trouble: {
          kind: isConflict ? 'changed-elsewhere' : 'failed',
          message: messageOf(error),
        },
      });
      return undefined;
    } finally {
      store.setState({ isSaving: false });
    }
  }

  /** Where the draft of the open canvas begins. */
  function groundOf(document: CanvasDocument, version: number, isWhole = false) {
    const { workflowId, revision } = canvas.getState();
    const base = revision === undefined ? undefined : { revision, openingId: lastSavedBy };
    return {
      workflowId: projectId(),
      openingId: opening.id,
      document,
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
    opening = newOpening(newWorkflowId);
    lastSavedBy = openingId;
    canvas.open(document, saved);
    keeper.begin(groundOf(document, 0, isWhole));
    hiddenNodes = hidden;
    store.setState({ trouble: undefined, lastSavedAt: undefined });
  }

  /** Changes that were never saved come back as unsaved, and from now on belong to this opening. */
  function restore(document: CanvasDocument) {
    canvas.restore(readDocument(writeProject(document)));
    return keeper.keep();
  }

  return {
    show,
    restore,
    save,

    /** Whether this is the state of the project that the canvas was opened or last saved with. */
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
