import type { KeptDraft } from '../../shared/draft.ts';
import { openingThatSaved } from '../../shared/opening.ts';
import {
  applyChanges,
  type CanvasChange,
  type CanvasDocument,
  EMPTY_DOCUMENT,
} from '../document/document.ts';
import { readDocument } from '../document/files/read-document.ts';
import { draftOf, restoreDraft, revisionOf } from './draft.ts';
import type { OpenCanvas } from './open-canvas.ts';
import { nodesOfNewerVersion } from './project-file.ts';
import type { ProjectLibrary } from './project-library.ts';
import type { ProjectStore } from './project-state.ts';

const PUBLIC = 'public:';
const HIDDEN_NODES =
  'Some nodes need a newer version of Morlavex. They stay in the project, but are not shown.';

export interface StoredProject {
  /** Undefined for a project that somebody else has published. Saving it creates a new one. */
  workflowId?: string;
  stored: Record<string, unknown>;
  /** The changes since the last save. */
  draft?: KeptDraft;
}

/** Returns the changes for a canvas in its current state. */
export type ChangesFor = (document: CanvasDocument) => readonly CanvasChange[];

/** Reads projects from the library and shows them on the canvas. */
export function createStoredProjects(
  library: ProjectLibrary,
  { show, restore, keep, isSavedAs }: OpenCanvas,
  { getState, setState }: ProjectStore,
  tell: (sentence: string) => void,
) {
  async function read(workflowId: string, { withDraft = true } = {}): Promise<StoredProject> {
    if (workflowId.startsWith(PUBLIC)) {
      return { stored: await library.loadPublic(workflowId.slice(PUBLIC.length)) };
    }
    const stored = await library.load(workflowId);
    const draft = withDraft
      ? await library.readDraft(workflowId).catch(() => undefined)
      : undefined;
    return { workflowId, stored, draft };
  }

  return {
    read,

    /** Reads a project that is about to open, with everything that it needs then. */
    async readToOpen(workflowId: string) {
      // The project comes last, since it can change until it is shown.
      if (!workflowId.startsWith(PUBLIC)) await library.loadQueue(workflowId);
      return read(workflowId);
    },

    /** Changes a project that isn't open, by adding the change to its draft. */
    async change(workflowId: string, changesFor: ChangesFor) {
      const { stored, draft } = await read(workflowId);
      const saved = readDocument(stored);
      const restored = draft && restoreDraft(saved, stored, draft);
      const isWhole = restored?.isChangedElsewhere ?? false;
      const before = restored?.canvas ?? saved;
      const after = applyChanges(before, changesFor(before));
      await library.appendDraft({
        workflowId,
        opening: { id: crypto.randomUUID(), version: 1 },
        draft: draftOf(isWhole ? EMPTY_DOCUMENT : saved, after),
        start: {
          base: isWhole
            ? draft?.base
            : { revision: revisionOf(stored), openingId: openingThatSaved(stored)?.id },
          isWhole,
        },
      });
    },

    /** Whether the canvas already shows this version of the project, and there is no more to show. */
    isShown: ({ workflowId, stored, draft }: StoredProject) =>
      workflowId !== undefined &&
      !draft?.changes.length &&
      isSavedAs({
        workflowId,
        revision: revisionOf(stored),
        openingId: openingThatSaved(stored)?.id,
      }),

    async show({ workflowId, stored, draft }: StoredProject) {
      const document = readDocument(stored);
      const hidden = nodesOfNewerVersion(stored);
      if (hidden.length > 0) tell(HIDDEN_NODES);
      // Writes the last changes of the old canvas to its draft.
      keep();
      if (!workflowId) return show(document, { hidden });
      const restored = draft && restoreDraft(document, stored, draft);
      if (restored?.isChangedElsewhere) {
        show(document, { workflowId, hidden, ...draft?.base, isWhole: true });
        setState({ trouble: { kind: 'changed-elsewhere', message: '' } });
      } else {
        const revision = revisionOf(stored);
        show(document, { workflowId, revision, openingId: openingThatSaved(stored)?.id, hidden });
      }
      if (restored) await restore(restored.canvas);
      else if (draft?.changes.length) await library.discardDraft(workflowId);
      library.setLastWorkflowId(workflowId, getState().accountId);
    },
  };
}

export type StoredProjects = ReturnType<typeof createStoredProjects>;
