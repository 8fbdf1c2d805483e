import { createStore } from 'zustand/vanilla';
import { clamp } from '../../shared/clamp.ts';
import type { ShownEffects } from '../../shared/image-edit-effects.ts';
import type { EditSession } from './model/edit-session.ts';
import { MAX_ZOOM_PERCENT, MIN_ZOOM_PERCENT, type Size } from './model/geometry.ts';
import { layOut, type Point, type ViewChoices, type ViewLayout } from './view-layout.ts';

/** How the picture lies in the window. */
export interface EditorView extends ViewChoices, ViewLayout {
  pan: Point;
  /** "animated" lets what changes glide; "direct" follows the hand. */
  motion: 'still' | 'animated' | 'direct';
  /** The picture as the browser has loaded it. */
  source?: HTMLImageElement;
  /** The same, so small that it is read in no time. */
  thumbnail?: ImageBitmap;
  /** To compare with: what the preview leaves out. */
  shownEffects: ShownEffects;
  /** Where the picture is drawn with its light and colours, to be drawn again with more. */
  previewCanvas?: HTMLCanvasElement;
  /** Goes up with each picture that the renderer has drawn. */
  renderCount: number;
}

const ZOOM_STEP_PERCENT = 10;
const VIEW_TRANSITION_MS = 340;

export function createEditorView(session: EditSession) {
  const choices: ViewChoices = {
    stage: { width: 0, height: 0 },
    zoomPercent: MIN_ZOOM_PERCENT,
    pan: { x: 0, y: 0 },
  };
  const store = createStore<EditorView>(() => ({
    ...choices,
    ...layOut(session.store.getState(), choices),
    motion: 'still',
    shownEffects: {},
    renderCount: 0,
  }));
  const { getState, setState } = store;

  /** Whoever reads the view right after a change finds everything in its new place. */
  function change(patch: Partial<ViewChoices>) {
    const next = { ...getState(), ...patch };
    setState({ ...patch, ...layOut(session.store.getState(), next) });
  }

  session.store.subscribe((edit, before) => {
    if (edit.imageUrl !== before.imageUrl) {
      change({ zoomPercent: MIN_ZOOM_PERCENT, pan: { x: 0, y: 0 } });
    } else if (
      edit.naturalSize !== before.naturalSize ||
      edit.activeTool !== before.activeTool ||
      edit.snapshot.crops !== before.snapshot.crops ||
      edit.snapshot.rotation !== before.snapshot.rotation ||
      edit.snapshot.straighten !== before.snapshot.straighten ||
      edit.snapshot.flipHorizontal !== before.snapshot.flipHorizontal ||
      edit.snapshot.flipVertical !== before.snapshot.flipVertical
    ) {
      change({});
    }
  });

  let rest: ReturnType<typeof setTimeout> | undefined;
  function move(motion: EditorView['motion'], forMs?: number) {
    clearTimeout(rest);
    setState({ motion });
    if (forMs) rest = setTimeout(() => setState({ motion: 'still' }), forMs);
  }

  /**
   * What lay at one point when the view was as it was then comes to lie at another; both are measured
   * from the middle of the window.
   */
  function enlarge(then: EditorView, target: number, from: Point, to: Point) {
    const { activeTool } = session.store.getState();
    if (activeTool === 'outpaint') return;
    const zoom = Math.round(clamp(target, MIN_ZOOM_PERCENT, MAX_ZOOM_PERCENT) * 10) / 10;
    const growth = zoom / then.zoomPercent;
    const { imageWidth, contentWidth } = then.zoomLayout;
    // Before and after lie side by side, and each has a middle of its own, which moves as they grow.
    const half = activeTool === 'upscale' ? Math.sign(from.x) / 4 : 0;
    const before = half * contentWidth;
    const after = half * Math.min(then.stage.width, imageWidth * growth);
    change({
      zoomPercent: zoom,
      pan: {
        x: to.x - after - (from.x - before - then.pan.x) * growth,
        y: to.y - (from.y - then.pan.y) * growth,
      },
    });
  }

  /** What is seen at `anchor`, measured from the middle of the window, stays there. */
  const setZoom = (target: number, anchor: Point = { x: 0, y: 0 }) =>
    enlarge(getState(), target, anchor, anchor);

  /** The next changes glide into place, unless a hand is leading them. */
  function markViewTransition() {
    if (getState().motion !== 'direct') move('animated', VIEW_TRANSITION_MS);
  }

  return Object.assign(store, {
    change,
    move,
    enlarge,
    setZoom,
    markViewTransition,
    setStage: (stage: Size) => change({ stage }),
    setPan: (pan: Point) => change({ pan }),

    stepZoom(direction: 1 | -1) {
      markViewTransition();
      setZoom(getState().zoomPercent + ZOOM_STEP_PERCENT * direction);
    },

    resetView() {
      markViewTransition();
      change({ zoomPercent: MIN_ZOOM_PERCENT, pan: { x: 0, y: 0 } });
    },
  });
}
