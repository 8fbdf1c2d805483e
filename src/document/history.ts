import { applyChanges, type CanvasChange, type CanvasDocument } from './document.ts';

/** The part of the document that undo restores. The title and the view stay as they are. */
type Edited = Pick<CanvasDocument, 'nodes' | 'groups' | 'callouts'>;

export interface History {
  past: readonly Edited[];
  future: readonly Edited[];
  /** Consecutive edits with the same mark are one undo step. */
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
 * The history after an edit by an agent. What the person has just undone can still be redone, together
 * with this edit: it may contain paid pictures.
 */
export function rememberAgentEdit(
  history: History,
  before: CanvasDocument,
  after: CanvasDocument,
  changes: readonly CanvasChange[],
  ownMark?: string,
): History {
  const { past, mark } = remember(history, before, after, ownMark);
  const hasFuture = history.future.length > 0 && isEdited(before, after);
  return { past, mark, future: hasFuture ? amendHistory(history, changes).future : history.future };
}

/**
 * The history after a change that the person didn't make, such as a result or a status. It is applied to
 * all remembered states, so that undo can't remove a paid picture.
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
