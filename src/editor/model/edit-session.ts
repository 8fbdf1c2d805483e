import { createStore } from 'zustand/vanilla';
import type { Size } from './geometry.ts';
import {
  createEditSnapshot,
  type EditSnapshot,
  editSnapshotsEqual,
  nextSelectedCropId,
  patchSnapshotGeometry,
  refitCropsToFrame,
} from './snapshot.ts';

export type AiToolId = 'upscale' | 'outpaint' | 'remove-background';
export type EditorToolId = 'crop' | 'doodle' | 'adjustments' | AiToolId;

/** The picture and what is done to it, as it was at one step. */
interface EditHistoryEntry {
  imageUrl: string;
  snapshot: EditSnapshot;
  usedAiTransforms: readonly AiToolId[];
  /** `NOT_LOADED` until it is known. */
  naturalSize: Size;
}

export interface EditState extends EditHistoryEntry {
  activeTool: EditorToolId;
  activeCropId: string;
  undoStack: readonly EditHistoryEntry[];
  /** The next step comes first. */
  redoStack: readonly EditHistoryEntry[];
  /** What the editor is waiting for; nothing else can begin meanwhile. */
  busyWith: 'saving' | 'polishing' | AiToolId | undefined;
  error: string;
}

/**
 * What a hand does in one go, such as a drag: however often it changes the edit, it is one step to undo.
 * Whatever else changes the edit meanwhile ends it first, as letting go does; afterwards it does nothing.
 */
export interface EditGesture {
  /** How everything was when it began. */
  before: EditSnapshot;
  show(next: EditSnapshot): void;
  end(): void;
  /** As if it had never begun. */
  cancel(): void;
}

interface GestureOptions {
  /** A second finger on the picture doesn't cancel it. */
  outlastsPinch?: boolean;
  /** What it makes of the picture is new to the services' tools. */
  isNewPicture?: boolean;
  /** Somebody else has ended or cancelled it. */
  onOver?(): void;
}

const MAX_HISTORY_ENTRIES = 50;
const NOT_LOADED: Size = { width: 1, height: 1 };

export type EditSession = ReturnType<typeof createEditSession>;

/** One picture being edited. Nothing of it reaches the canvas before it is accepted. */
export function createEditSession(imageUrl: string) {
  const snapshot = createEditSnapshot();
  const store = createStore<EditState>(() => ({
    imageUrl,
    snapshot,
    usedAiTransforms: [],
    undoStack: [],
    redoStack: [],
    naturalSize: NOT_LOADED,
    activeTool: 'crop',
    busyWith: undefined,
    error: '',
    activeCropId: snapshot.crops[0]?.id ?? '',
  }));
  const { getState, setState } = store;
  let running: { gesture: EditGesture; options: GestureOptions } | undefined;

  const entryOf = (state: EditState): EditHistoryEntry => {
    const { imageUrl, snapshot, usedAiTransforms, naturalSize } = state;
    return { imageUrl, snapshot, usedAiTransforms, naturalSize };
  };

  /** Without a step back to how it was. */
  function setSnapshotLive(next: EditSnapshot) {
    const { activeCropId } = getState();
    const isThere = next.crops.some(({ id }) => id === activeCropId);
    setState({ snapshot: next, ...(!isThere && { activeCropId: next.crops[0]?.id ?? '' }) });
  }

  /** The way back to how it was, which the caller has found to be different. */
  function recordUndoEntry(before: EditSnapshot) {
    const state = getState();
    const entry = { ...entryOf(state), snapshot: before };
    setState({
      undoStack: [...state.undoStack, entry].slice(-MAX_HISTORY_ENTRIES),
      redoStack: [],
    });
  }

  function settleGesture() {
    running?.options.onOver?.();
    running?.gesture.end();
  }

  function beginGesture(options: GestureOptions = {}): EditGesture {
    settleGesture();
    const { snapshot: before } = getState();
    const isRunning = () => running?.gesture === gesture;
    const gesture: EditGesture = {
      before,
      show(next) {
        if (isRunning() && !getState().busyWith) setSnapshotLive(next);
      },
      end() {
        if (!isRunning()) return;
        running = undefined;
        if (editSnapshotsEqual(before, getState().snapshot)) return;
        recordUndoEntry(before);
        if (options.isNewPicture) setState({ usedAiTransforms: [] });
      },
      cancel() {
        if (!isRunning()) return;
        running = undefined;
        setSnapshotLive(before);
      },
    };
    running = { gesture, options };
    return gesture;
  }

  /** One step that is done at once. */
  function commitSnapshot(next: EditSnapshot) {
    settleGesture();
    const { snapshot: before, busyWith } = getState();
    if (busyWith || editSnapshotsEqual(next, before)) return;
    recordUndoEntry(before);
    setState({ usedAiTransforms: [] });
    setSnapshotLive(next);
  }

  function restore(entry: EditHistoryEntry) {
    const { snapshot, activeCropId, imageUrl, naturalSize } = getState();
    setState({
      ...entry,
      activeCropId: nextSelectedCropId(snapshot, entry.snapshot, activeCropId),
    });
    // The same picture doesn't load a second time: it may have done so since that step.
    if (entry.imageUrl === imageUrl) learnSize(naturalSize);
  }

  /** Crops that were made before it was known are measured anew by the picture's real frame. */
  function learnSize(naturalSize: Size) {
    const { snapshot, naturalSize: before } = getState();
    setState({ naturalSize });
    if (before !== NOT_LOADED || naturalSize === NOT_LOADED) return;
    setSnapshotLive(
      snapshot.crops.length > 1
        ? patchSnapshotGeometry(snapshot, {}, naturalSize)
        : refitCropsToFrame(snapshot, naturalSize),
    );
  }

  return {
    store,
    commitSnapshot,
    beginGesture,
    settleGesture,

    /** Two fingers move the view: what one of them had begun was not meant. */
    cancelActiveGestures() {
      if (!running || running.options.outlastsPinch) return;
      running.options.onOver?.();
      running.gesture.cancel();
    },

    undoEdit() {
      settleGesture();
      const state = getState();
      const entry = state.undoStack.at(-1);
      if (!entry || state.busyWith) return;
      setState({
        undoStack: state.undoStack.slice(0, -1),
        redoStack: [entryOf(state), ...state.redoStack].slice(0, MAX_HISTORY_ENTRIES),
      });
      restore(entry);
    },

    redoEdit() {
      settleGesture();
      const state = getState();
      const [entry, ...redoStack] = state.redoStack;
      if (!entry || state.busyWith) return;
      const undoStack = [...state.undoStack, entryOf(state)].slice(-MAX_HISTORY_ENTRIES);
      setState({ undoStack, redoStack });
      restore(entry);
    },

    /** What a service has made of the picture, to go on from; one step like any other. */
    replaceImage(imageUrl: string, snapshot: EditSnapshot, tool: AiToolId, before: EditSnapshot) {
      settleGesture();
      recordUndoEntry(before);
      setState(({ usedAiTransforms }) => ({
        imageUrl,
        naturalSize: NOT_LOADED,
        // There is always more to be seen beyond the edges, and that is new to the other tools.
        usedAiTransforms: tool === 'outpaint' ? [] : [...usedAiTransforms, tool],
      }));
      setSnapshotLive(snapshot);
    },

    handleSourceImageLoad: learnSize,
  };
}
