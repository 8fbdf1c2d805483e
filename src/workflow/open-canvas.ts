import type { SavedState } from '../../shared/draft.ts';
import { messageOf } from '../../shared/failure.ts';
import type { WorkflowSaveResult } from '../../shared/library-documents.ts';
import type { CanvasDocument } from '../document/document.ts';
import { readDocument } from '../document/files/read-document.ts';
import type { Canvas } from '../document/store.ts';
import { resetSessionModelMemory } from '../models/model-memory.ts';
import { createDraftKeeper } from './draft-keeper.ts';
import { writeProject } from './project-file.ts';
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

export type OpenCanvas = ReturnType<typeof createOpenCanvas>;

/** The open canvas with everything that its next save and its drafts need to know about the project. */
export function createOpenCanvas(canvas: Canvas, library: ProjectLibrary, store: ProjectStore) {
  let opening = newOpening();
  let lastSavedBy: string | undefined;
  /** The nodes that this version can't show. Each save adds them again. */
  let hiddenNodes: unknown[] = [];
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

  async function save({ asCopy = false } = {}): Promise<WorkflowSaveResult | undefined> {
    // The draft comes first, so that later changes are added to it after this save.
    keeper.keep();
    const { openings, version, revision, workflowId } = canvas.getState();
    const document = canvas.getDocument();
    const isNew = asCopy || !workflowId;
    const id = asCopy ? opening.copyWorkflowId : projectId();
    store.setState({ isSaving: true });
    try {
      const written = writeProject(document);
      const project = {
        ...written,
        nodes: [...written.nodes, ...hiddenNodes],
        opening: { id: opening.id, version },
        id,
        ...(asCopy && { copyOf: workflowId }),
        ...(!isNew && { expectedRevision: revision, expectedOpening: lastSavedBy }),
      };
      // Until the next start knows the project, the canvas stays a draft, which opens again by itself.
      if (isNew) await library.setLastWorkflowId(id, store.getState().accountId);
      const result = await library.save(project);
      if (openings !== canvas.getState().openings) return result;
      if (asCopy) opening.copyWorkflowId = crypto.randomUUID();
      lastSavedBy = opening.id;
      canvas.saved({ workflowId: result.id, revision: result.revision, version });
      keeper.saved(draftBaseOf(document, version));
      store.setState({ lastSavedAt: Date.now(), trouble: undefined });
      return result;
    } catch (error) {
      const isRefused = (error as { code?: string }).code === 'WORKFLOW_CONFLICT';
      console.error('Failed to save workflow:', error);
      if (openings !== canvas.getState().openings) return undefined;
      // The project no longer contains this canvas, so all of it counts as unsaved.
      if (isRefused && !canvas.hasUnsavedChanges()) canvas.restore(canvas.getDocument());
      await keeper.keepWholeCanvas();
      if (openings !== canvas.getState().openings) return undefined;
      store.setState({
        trouble: { kind: isRefused ? 'changed-elsewhere' : 'failed', message: messageOf(error) },
      });
      return undefined;
    } finally {
      store.setState({ isSaving: false });
    }
  }

  /** The base for the draft of the open canvas. */
  function draftBaseOf(document: CanvasDocument, version: number, isWhole = false) {
    const { workflowId, revision } = canvas.getState();
    const base = revision === undefined ? undefined : { revision, openingId: lastSavedBy };
    return {
      workflowId: projectId(),
      openingId: opening.id,
      saved: document,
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
    lastSavedBy = openingId;
    canvas.open(document, saved);
    keeper.begin(draftBaseOf(document, 0, isWhole));
    hiddenNodes = hidden;
    store.setState({ trouble: undefined, lastSavedAt: undefined });
  }

  /** Restores unsaved changes from a draft. They stay unsaved, and belong to this opening from now on. */
  function restore(document: CanvasDocument) {
    canvas.restore(readDocument(writeProject(document)));
    return keeper.keep();
  }

  return {
    show,
    restore,
    save,

    /** Whether this saved state of the project comes from the canvas, or is the one that it was opened with. */
    isSavedAs(saved: SavedState & { workflowId: string }) {
      const { workflowId, revision = 0 } = canvas.getState();
      if (saved.workflowId !== workflowId) return false;
      // The answer to the last save may have been lost.
      return saved.revision > revision
        ? saved.openingId === opening.id
        : saved.revision === revision && saved.openingId === lastSavedBy;
    },

    projectId,
    keep: keeper.keep,
  };
}
