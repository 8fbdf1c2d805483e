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

/** One step of the history: the picture and the edits on it. */
interface EditHistoryEntry {
  imageUrl: string;
  snapshot: EditSnapshot;
  usedAiTransforms: readonly AiToolId[];
  /** `NOT_LOADED` until the picture has loaded. */
  naturalSize: Size;
}

export interface EditState extends EditHistoryEntry {
  activeTool: EditorToolId;
  activeCropId: string;
  undoStack: readonly EditHistoryEntry[];
  /** The steps that can be redone, the next one first. */
  redoStack: readonly EditHistoryEntry[];
  /** What the editor is waiting for. Nothing else can start meanwhile. */
  busyWith: 'saving' | 'polishing' | AiToolId | undefined;
  error: string;
}

/**
 * A continuous change, such as a drag, which is one undo step. Any other change of the edit ends it
 * first; calls after its end do nothing.
 */
export interface EditGesture {
  /** The edit before the gesture. */
  before: EditSnapshot;
  show(next: EditSnapshot): void;
  end(): void;
  /** Restores the edit as it was before the gesture. */
  cancel(): void;
}

interface GestureOptions {
  /** Set for gestures that go on when a second finger touches the picture. */
  outlastsPinch?: boolean;
  /** Whether the gesture changes what the services would get, so that their tools can be used again. */
  isNewPicture?: boolean;
  /** Called when something else has ended or cancelled the gesture. */
  onOver?(): void;
}

const MAX_HISTORY_ENTRIES = 50;
const NOT_LOADED: Size = { width: 1, height: 1 };

export type EditSession = ReturnType<typeof createEditSession>;

/** The edits of one picture with their history. The canvas doesn't change before they are saved. */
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

  /** Changes the edit without an undo step. */
  function setSnapshotLive(next: EditSnapshot) {
    const { activeCropId } = getState();
    const isThere = next.crops.some(({ id }) => id === activeCropId);
    setState({ snapshot: next, ...(!isThere && { activeCropId: next.crops[0]?.id ?? '' }) });
  }

  /** Adds an undo step. The caller has checked that the edit did change. */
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

  /** Changes the edit as one undo step. */
  function commitSnapshot(next: EditSnapshot) {
    settleGesture();
    const { snapshot: before, busyWith } = getState();
    if (busyWith || editSnapshotsEqual(next, before)) return;
    recordUndoEntry(before);
    setState({ usedAiTransforms: [] });
    setSnapshotLive(next);
  }

  function restoreHistoryEntry(entry: EditHistoryEntry) {
    const { snapshot, activeCropId, imageUrl, naturalSize } = getState();
    setState({
      ...entry,
      activeCropId: nextSelectedCropId(snapshot, entry.snapshot, activeCropId),
    });
    // The same picture doesn't load again, so its size is set here: it may have loaded after that step.
    if (entry.imageUrl === imageUrl) learnSize(naturalSize);
  }

  /** Sets the picture's size once it has loaded. Crops that were made before that are adapted to it. */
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

    /** Cancels a gesture when two fingers move the view: the first finger's drawing was not meant. */
    cancelActiveGestures() {
      if (!running || running.options.outlastsPinch) return;
      running.options.onOver?.();
      running.gesture.cancel();
    },

    /** Answers whether there was a step to undo. */
    undoEdit() {
      settleGesture();
      const state = getState();
      const entry = state.undoStack.at(-1);
      if (!entry || state.busyWith) return false;
      setState({
        undoStack: state.undoStack.slice(0, -1),
        redoStack: [entryOf(state), ...state.redoStack].slice(0, MAX_HISTORY_ENTRIES),
      });
      restoreHistoryEntry(entry);
      return true;
    },

    /** Answers whether there was a step to redo. */
    redoEdit() {
      settleGesture();
      const state = getState();
      const [entry, ...redoStack] = state.redoStack;
      if (!entry || state.busyWith) return false;
      const undoStack = [...state.undoStack, entryOf(state)].slice(-MAX_HISTORY_ENTRIES);
      setState({ undoStack, redoStack });
      restoreHistoryEntry(entry);
      return true;
    },

    /** Goes on with the picture that a service has returned, as one undo step. */
    replaceImage(imageUrl: string, snapshot: EditSnapshot, tool: AiToolId, before: EditSnapshot) {
      settleGesture();
      recordUndoEntry(before);
      setState(({ usedAiTransforms, naturalSize, imageUrl: shownUrl }) => ({
        imageUrl,
        // A service may return the very picture that it got. That doesn't load again.
        naturalSize: imageUrl === shownUrl ? naturalSize : NOT_LOADED,
        // After extending, all tools can be used again, since the picture has new parts.
        usedAiTransforms: tool === 'outpaint' ? [] : [...usedAiTransforms, tool],
      }));
      setSnapshotLive(snapshot);
    },

    handleSourceImageLoad: learnSize,
  };
}
