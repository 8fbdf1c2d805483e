import { applyChanges, type CanvasChange, type CanvasDocument } from './document.ts';

/** What undo brings back; the title and the view stay where they are. */
type Edited = Pick<CanvasDocument, 'nodes' | 'groups' | 'callouts'>;

export interface History {
  past: readonly Edited[];
  future: readonly Edited[];
  /** Edits that follow one another with the same mark count as one step. */
  mark?: string;
}

export const EMPTY_HISTORY: History = { past: [], future: [] };
const LIMIT = 50;

const edited = ({ nodes, groups, callouts }: CanvasDocument): Edited => ({
  nodes,
  groups,
  callouts,
});

const isEdited = (before: CanvasDocument, after: CanvasDocument) =>
  before.nodes !== after.nodes || before.groups !== after.groups;

/** The history after an edit by the person. */
export function remember(
  history: History,
  before: CanvasDocument,
  after: CanvasDocument,
  mark?: string,
): History {
  if (!isEdited(before, after)) return history;
  if (mark && mark === history.mark) return { ...history, future: [] };
  return { past: [...history.past, edited(before)].slice(-LIMIT), future: [], mark };
}

/**
 * The history after something that happened by itself: a result, a status, a measured ratio. It
 * goes into every remembered state, so that no undo takes a paid picture away again.
 */
export function amendHistory(history: History, changes: readonly CanvasChange[]): History {
  const amend = (state: Edited) => edited(applyChanges({ ...unused, ...state }, changes));
  return { ...history, past: history.past.map(amend), future: history.future.map(amend) };
}

const unused = { title: '', viewport: { x: 0, y: 0, zoom: 1 } };

export function undo(document: CanvasDocument, { past, future }: History) {
  const state = past.at(-1);
  if (!state) return undefined;
  return {
    document: { ...document, ...state },
    history: { past: past.slice(0, -1), future: [edited(document), ...future] },
  };
}

export function redo(document: CanvasDocument, { past, future }: History) {
  const state = future[0];
  if (!state) return undefined;
  return {
    document: { ...document, ...state },
    history: { past: [...past, edited(document)], future: future.slice(1) },
  };
}
