import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import {
  applyChanges,
  type CanvasChange,
  type CanvasDocument,
  EMPTY_DOCUMENT,
} from './document.ts';
import { amendHistory, EMPTY_HISTORY, type History, redo, remember, undo } from './history.ts';
import { indexNodes } from './node-index.ts';

export interface Connection {
  parentId: string;
  childId: string;
}

/** The open canvas. Whoever waits for something reads it again afterwards. */
export interface CanvasState extends CanvasDocument {
  /** Nothing until the first save. */
  workflowId: string | undefined;
  revision: number | undefined;
  /** How many canvases were opened: an answer meant for an earlier one is dropped. */
  openings: number;
  /** Goes up with each change of the document. */
  version: number;
  savedVersion: number;
  history: History;
  selectedNodeIds: readonly string[];
  /** A selection of several shows as one box, unless its nodes were picked one by one. */
  selectionDisplayMode: 'box' | 'individual';
  selectedConnection: Connection | undefined;
  highlightedNodeId: string | undefined;
}

/** Where each piece of state is kept: with the project, or until the window closes. */
const kept = {
  title: 'project',
  nodes: 'project',
  groups: 'project',
  viewport: 'project',
  callouts: 'project',
  workflowId: 'window',
  revision: 'window',
  openings: 'window',
  version: 'window',
  savedVersion: 'window',
  history: 'window',
  selectedNodeIds: 'window',
  selectionDisplayMode: 'window',
  selectedConnection: 'window',
  highlightedNodeId: 'window',
} satisfies Record<keyof CanvasState, 'project' | 'window'>;

const projectFields = Object.entries(kept).flatMap(([field, place]) =>
  place === 'project' ? [field as keyof CanvasDocument] : [],
);

const fresh = (document: CanvasDocument): CanvasState => ({
  ...document,
  workflowId: undefined,
  revision: undefined,
  openings: 0,
  version: 0,
  savedVersion: 0,
  history: EMPTY_HISTORY,
  selectedNodeIds: [],
  selectionDisplayMode: 'box',
  selectedConnection: undefined,
  highlightedNodeId: undefined,
});

type Listener = (state: CanvasState, before: CanvasState) => void;

export function createCanvas(document: CanvasDocument = EMPTY_DOCUMENT) {
  const inner = createStore<CanvasState>(() => fresh(document));
  const { getState, setState } = inner;
  const listeners = new Set<Listener>();
  /** What the listeners know, while they are not told. */
  let lastTold: CanvasState | undefined;
  inner.subscribe((state, before) => {
    if (!lastTold) for (const listener of listeners) listener(state, before);
  });
  const subscribe = (listener: Listener) => {
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
    };
  };
  const store = { ...inner, subscribe };

  const documentOf = (state: CanvasState) =>
    Object.fromEntries(
      projectFields.map((field) => [field, state[field]]),
    ) as never as CanvasDocument;

  function commit(
    before: CanvasState,
    after: CanvasDocument,
    history: History,
    version = before.version + 1,
  ) {
    const isSame = projectFields.every((field) => before[field] === after[field]);
    if (isSame) {
      // The picture of a node that was deleted meanwhile: undo brings it back with the node.
      if (history !== before.history) setState({ history });
      return;
    }
    const index = indexNodes(after.nodes);
    const selected = before.selectedNodeIds.filter((id) => index.has(id));
    setState({
      ...after,
      history,
      version,
      ...(selected.length !== before.selectedNodeIds.length && { selectedNodeIds: selected }),
    });
  }

  return {
    getState,
    subscribe,
    store,

    /** Tells of all that the work changes once, at its end. */
    inOneGo(work: () => void) {
      if (lastTold) return work();
      const before = getState();
      lastTold = before;
      try {
        work();
      } finally {
        lastTold = undefined;
        const state = getState();
        if (state !== before) for (const listener of listeners) listener(state, before);
      }
    },

    /** A change by the person: undo takes it back. Edits with the same `mark` are one step. */
    edit(changes: CanvasChange | readonly CanvasChange[], mark?: string) {
      const state = getState();
      const before = documentOf(state);
      const after = applyChanges(before, [changes].flat() as CanvasChange[]);
      commit(state, after, remember(state.history, before, after, mark));
    },

    /** A change that came by itself, such as a result or a measured ratio: undo leaves it. */
    amend(changes: CanvasChange | readonly CanvasChange[]) {
      const state = getState();
      const list = [changes].flat() as CanvasChange[];
      commit(state, applyChanges(documentOf(state), list), amendHistory(state.history, list));
    },

    /**
     * Puts right what would be put right again at the next opening, such as a setting that its model
     * no longer has. It is saved along with the next change, and is none by itself.
     */
    mend(changes: CanvasChange | readonly CanvasChange[]) {
      const state = getState();
      const after = applyChanges(documentOf(state), [changes].flat() as CanvasChange[]);
      commit(state, after, state.history, state.version);
    },

    /** Ends a step: the next edit is one of its own, whatever its mark. */
    endStep() {
      const { history } = getState();
      if (history.mark) setState({ history: { ...history, mark: undefined } });
    },

    undo: () => travel(undo),
    redo: () => travel(redo),

    select(ids: readonly string[], selectionDisplayMode: 'box' | 'individual' = 'box') {
      setState({
        selectedNodeIds: ids,
        selectionDisplayMode: ids.length > 0 ? selectionDisplayMode : 'box',
        selectedConnection: undefined,
      });
    },
    /** From now on, nodes that were picked one by one are selected like any others. */
    frameSelection: () => setState({ selectionDisplayMode: 'box' }),
    selectConnection: (selectedConnection: Connection | undefined) =>
      setState({ selectedConnection }),
    highlight: (highlightedNodeId: string | undefined) => setState({ highlightedNodeId }),

    /** Puts another canvas in place of the open one, with nothing of its history. */
    open(document: CanvasDocument, saved: { workflowId?: string; revision?: number } = {}) {
      const openings = getState().openings + 1;
      setState({ ...fresh(document), openings, ...saved }, true);
    },

    /** Puts back changes that were never saved: they are as unsaved as before. */
    restore(document: CanvasDocument) {
      const { version } = getState();
      setState({ ...document, version: version + 1 });
    },

    /** The project that a save of this canvas made or changed. */
    saved(saved: { workflowId: string; revision: number; version: number }) {
      const { workflowId, revision, version: savedVersion } = saved;
      setState({ workflowId, revision, savedVersion });
    },

    getDocument: () => documentOf(getState()),
    getNode: (id: string) => indexNodes(getState().nodes).get(id),
    hasUnsavedChanges: () => hasUnsavedChanges(getState()),
  };

  /** Refused while a node is at work: its result would land in a state that knows nothing of it. */
  function travel(direction: typeof undo) {
    const state = getState();
    if (state.nodes.some(isNodeAtWork)) return false;
    const step = direction(documentOf(state), state.history);
    if (!step) return false;
    commit(state, step.document, step.history);
    return true;
  }
}

/** A canvas without nodes is worth saving only where a project would otherwise keep its old ones. */
export const hasUnsavedChanges = ({ nodes, workflowId, version, savedVersion }: CanvasState) =>
  version !== savedVersion && (nodes.length > 0 || workflowId !== undefined);

export type Canvas = ReturnType<typeof createCanvas>;

/** The canvas of this window. */
export const canvas = createCanvas();

/** What a component needs of the canvas; it renders again only when that changes. */
export const useCanvas = <Selected>(select: (state: CanvasState) => Selected) =>
  useStore(canvas.store, select);

/** What lies on the canvas, whatever part of it is in view. */
export type Scene = Omit<CanvasState, 'viewport' | 'version' | 'savedVersion' | 'history'>;

/** The canvas for those who hear only of changes in some of its fields. */
function listenTo(fields: readonly (keyof CanvasState)[]): typeof canvas.store {
  const listeners = new Set<Parameters<typeof canvas.subscribe>[0]>();
  canvas.subscribe((state, before) => {
    if (fields.every((field) => state[field] === before[field])) return;
    for (const listener of listeners) listener(state, before);
  });
  return {
    ...canvas.store,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

const sceneStore = listenTo([
  ...(['nodes', 'groups', 'selectedNodeIds', 'selectionDisplayMode'] as const),
  ...(['selectedConnection', 'highlightedNodeId', 'title', 'callouts'] as const),
  ...(['workflowId', 'revision', 'openings'] as const),
]);
const nodesStore = listenTo(['nodes']);

/**
 * Like `useCanvas`, for everything but the view. Thousands of these may be on the page: a pan or a
 * zoom asks none of them.
 */
export const useScene = <Selected>(select: (scene: Scene) => Selected) =>
  useStore(sceneStore, select);

/** The same for the nodes alone: nor does another selection ask any of these. */
export const useNodes = <Selected>(select: (nodes: readonly WorkflowNode[]) => Selected) =>
  useStore(nodesStore, ({ nodes }) => select(nodes));

export const useNode = (id: string) => useNodes((nodes) => indexNodes(nodes).get(id));

/** One field of a node: the component renders again only when that one changes. */
export const useNodeField = <Field extends keyof WorkflowNode>(id: string, field: Field) =>
  useNodes((nodes): WorkflowNode[Field] | undefined => indexNodes(nodes).get(id)?.[field]);

export const useIsAtWork = (id: string) =>
  useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    return node !== undefined && isNodeAtWork(node);
  });

const selections = new WeakMap<readonly string[], ReadonlySet<string>>();

/** As quick with two thousand selected nodes as with one. */
export function isNodeSelected(
  { selectedNodeIds }: Pick<CanvasState, 'selectedNodeIds'>,
  id: string,
) {
  let selection = selections.get(selectedNodeIds);
  if (!selection) {
    selection = new Set(selectedNodeIds);
    selections.set(selectedNodeIds, selection);
  }
  return selection.has(id);
}

export const isOnlySelected = (
  { selectedNodeIds }: Pick<CanvasState, 'selectedNodeIds'>,
  id: string | undefined,
) => selectedNodeIds.length === 1 && selectedNodeIds[0] === id;
