import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import { getActiveModelIds, watchActiveModelIds } from '../models/active-models.ts';
import { returnChoices } from './changes/return-choices.ts';
import {
  applyChanges,
  type CanvasChange,
  type CanvasDocument,
  EMPTY_DOCUMENT,
  type NodeUpdate,
} from './document.ts';
import {
  amendHistory,
  EMPTY_HISTORY,
  type History,
  redo,
  remember,
  rememberAgentEdit,
  undo,
} from './history.ts';
import { indexNodes, reuseNodes } from './node-index.ts';
import { fitCards } from './places/fit-cards.ts';

export interface Connection {
  parentId: string;
  childId: string;
}

/** The state of the open canvas. After any waiting it has to be read again. */
export interface CanvasState extends CanvasDocument {
  /** Undefined until the first save. */
  workflowId: string | undefined;
  revision: number | undefined;
  /** Counts the opened canvases. Answers for an earlier one are ignored. */
  openings: number;
  /** Grows with each change of the document. */
  version: number;
  savedVersion: number;
  history: History;
  selectedNodeIds: readonly string[];
  /**
   * Whether several selected nodes have a common frame. They have none while they are being picked one
   * by one.
   */
  selectionDisplayMode: 'box' | 'individual';
  selectedConnection: Connection | undefined;
  highlightedNodeId: string | undefined;
}

/** Where each field is kept: saved with the project, or only until the window closes. */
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

type Nodes = readonly WorkflowNode[];

/**
 * `settle` changes the nodes themselves after each change, before anybody sees them. Without the nodes
 * `before`, it has to look at all.
 */
export function createCanvas(
  document: CanvasDocument = EMPTY_DOCUMENT,
  settle: (nodes: Nodes, before?: Nodes) => Nodes = (nodes) => nodes,
) {
  const inner = createStore<CanvasState>(() => fresh(document));
  const { getState, setState } = inner;
  const listeners = new Set<Listener>();
  /** The last state that the listeners have received, while changes are being collected. */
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
      // The changed node was deleted, so only the undo history has it. Undo will restore it with the
      // change.
      if (history !== before.history) setState({ history });
      return;
    }
    const index = indexNodes(after.nodes);
    const selected = before.selectedNodeIds.filter((id) => index.has(id));
    setState({
      ...after,
      nodes: after.nodes === before.nodes ? after.nodes : settle(after.nodes, before.nodes),
      history,
      version,
      ...(selected.length !== before.selectedNodeIds.length && { selectedNodeIds: selected }),
    });
  }

  return {
    getState,
    subscribe,
    store,

    /** Collects all changes of `work` and notifies the listeners once at the end. */
    notifyOnce<Result>(work: () => Result) {
      if (lastTold) return work();
      const before = getState();
      lastTold = before;
      try {
        return work();
      } finally {
        lastTold = undefined;
        const state = getState();
        if (state !== before) for (const listener of listeners) listener(state, before);
      }
    },

    /**
     * A change by the person, which undo takes back. Consecutive edits with the same `mark` are one undo
     * step.
     */
    edit(changes: CanvasChange | readonly CanvasChange[], mark?: string) {
      const state = getState();
      const before = documentOf(state);
      const after = applyChanges(before, [changes].flat() as CanvasChange[]);
      commit(state, after, remember(state.history, before, after, mark));
    },

    /**
     * A change by an agent, which undo takes back. It doesn't cut off what the person has undone. Consecutive
     * changes with the same `mark` are one undo step.
     */
    editForAgent(changes: readonly CanvasChange[], mark?: string) {
      const state = getState();
      const before = documentOf(state);
      const after = applyChanges(before, changes);
      commit(state, after, rememberAgentEdit(state.history, before, after, changes, mark));
    },

    /**
     * A change that the person didn't make, such as a result or a measured ratio. Undo doesn't take it
     * back.
     */
    changeWithoutUndo(changes: CanvasChange | readonly CanvasChange[]) {
      const state = getState();
      const list = [changes].flat() as CanvasChange[];
      commit(state, applyChanges(documentOf(state), list), amendHistory(state.history, list));
    },

    /**
     * A correction that would be repeated at the next opening anyway, such as a setting that the model
     * no longer has. It is saved with the next change, but doesn't count as one itself.
     */
    correctUnsaved(corrections: readonly { id: string; patch: NodeUpdate }[]) {
      const state = getState();
      const changes = corrections.map((one) => ({ kind: 'patch' as const, ...one }));
      const after = applyChanges(documentOf(state), changes);
      commit(state, after, state.history, state.version);
    },

    /** Settles all nodes, when something else than the canvas has changed. */
    settle() {
      const { nodes } = getState();
      const settled = settle(nodes);
      if (settled !== nodes) setState({ nodes: settled });
    },

    /** Ends an undo step: the next edit starts a new one, even with the same mark. */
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
    /** Shows the common frame around nodes that were picked one by one. */
    frameSelection: () => setState({ selectionDisplayMode: 'box' }),
    selectConnection: (selectedConnection: Connection | undefined) =>
      setState({ selectedConnection }),
    highlight: (highlightedNodeId: string | undefined) => setState({ highlightedNodeId }),

    /** Opens another canvas, with an empty undo history. */
    open(document: CanvasDocument, saved: { workflowId?: string; revision?: number } = {}) {
      const openings = getState().openings + 1;
      setState({ ...fresh(document), openings, ...saved }, true);
    },

    /** Restores changes that were never saved. They still count as unsaved. */
    restore(document: CanvasDocument) {
      const { version, nodes } = getState();
      setState({ ...document, nodes: reuseNodes(nodes, document.nodes), version: version + 1 });
    },

    /** Called after a save, with the project that was created or changed. */
    saved(saved: { workflowId: string; revision: number; version: number }) {
      const { workflowId, revision, version: savedVersion } = saved;
      setState({ workflowId, revision, savedVersion });
    },

    getDocument: () => documentOf(getState()),
    getNode: (id: string) => indexNodes(getState().nodes).get(id),
    getNodes: (ids: readonly string[]) =>
      ids.flatMap((id) => indexNodes(getState().nodes).get(id) ?? []),
    /** The nodes by id. */
    getNodeIndex: () => indexNodes(getState().nodes),
    hasUnsavedChanges: () => hasUnsavedChanges(getState()),
  };

  /**
   * Undo and redo are refused while a node is being generated, since the result would not fit the older
   * state.
   */
  function travel(direction: typeof undo) {
    const state = getState();
    if (state.nodes.some(isNodeAtWork)) return false;
    const step = direction(documentOf(state), state.history);
    if (!step) return false;
    commit(state, step.document, step.history);
    return true;
  }
}

/**
 * An emptied canvas has none: it is saved only when the person asks for it. Otherwise a film would be
 * gone for good after "Select all, Delete".
 */
export const hasUnsavedChanges = ({ nodes, version, savedVersion }: CanvasState) =>
  version !== savedVersion && nodes.length > 0;

export type Canvas = ReturnType<typeof createCanvas>;

/** The canvas of this window. */
export const canvas = createCanvas(EMPTY_DOCUMENT, (nodes, before) => {
  const ready = returnChoices(nodes, getActiveModelIds, before);
  return before ? fitCards(ready, before) : ready;
});
watchActiveModelIds(canvas.settle);

/** Reads a value from the canvas. The component renders again only when the value changes. */
export const useCanvas = <Selected>(select: (state: CanvasState) => Selected) =>
  useStore(canvas.store, select);

/** The canvas without the fields that change while the view moves. */
export type Scene = Omit<CanvasState, 'viewport' | 'version' | 'savedVersion' | 'history'>;

/** A store that notifies only about changes of these fields. */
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
  'nodes',
  'groups',
  'selectedNodeIds',
  'selectionDisplayMode',
  'selectedConnection',
  'highlightedNodeId',
  'title',
  'callouts',
  'workflowId',
  'revision',
  'openings',
]);
const nodesStore = listenTo(['nodes']);

/**
 * Like `useCanvas`, but not notified when the view moves. There may be thousands of these on the page.
 */
export const useScene = <Selected>(select: (scene: Scene) => Selected) =>
  useStore(sceneStore, select);

/** Like `useScene`, but notified only when the nodes change, not the selection. */
export const useNodes = <Selected>(select: (nodes: readonly WorkflowNode[]) => Selected) =>
  useStore(nodesStore, ({ nodes }) => select(nodes));

export const useNode = (id: string) => useNodes((nodes) => indexNodes(nodes).get(id));

/** One field of a node. The component renders again only when the field changes. */
export const useNodeField = <Field extends keyof WorkflowNode>(id: string, field: Field) =>
  useNodes((nodes): WorkflowNode[Field] | undefined => indexNodes(nodes).get(id)?.[field]);

export const useIsAtWork = (id: string) =>
  useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    return node !== undefined && isNodeAtWork(node);
  });

const selections = new WeakMap<readonly string[], ReadonlySet<string>>();

/** Whether a node is selected. As a set is used, this is fast even with thousands of selected nodes. */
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
