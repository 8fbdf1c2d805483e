import { createStore } from 'zustand/vanilla';
import { clamp } from '../../shared/clamp.ts';
import type { ShownEffects } from '../../shared/image-edit-effects.ts';
import type { EditSession } from './model/edit-session.ts';
import { MAX_ZOOM_PERCENT, MIN_ZOOM_PERCENT, type Size } from './model/geometry.ts';
import { layOutView, type Point, type ViewChoices, type ViewLayout } from './view-layout.ts';

/** The place and zoom of the picture in the editor. */
export interface EditorView extends ViewChoices, ViewLayout {
  pan: Point;
  /**
   * Whether changes of the view are animated. "direct" is for a drag or the wheel, which the picture
   * follows at once.
   */
  motion: 'still' | 'animated' | 'direct';
  /** The loaded picture. */
  source?: HTMLImageElement;
  /** A small copy of the picture, for reading its colours quickly. */
  thumbnail?: ImageBitmap;
  /** The effects that the preview leaves out while the person compares. */
  shownEffects: ShownEffects;
  /** The canvas with the picture and its effects. The drawing layer reads it. */
  previewCanvas?: HTMLCanvasElement;
  /** Counts the pictures that the renderer has drawn. */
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
    ...layOutView(session.store.getState(), choices),
    motion: 'still',
    shownEffects: {},
    renderCount: 0,
  }));
  const { getState, setState } = store;

  /**
   * Changes the view and calculates the layout at once, so that it is up to date for the next reader.
   */
  function change(patch: Partial<ViewChoices>) {
    const next = { ...getState(), ...patch };
    setState({ ...patch, ...layOutView(session.store.getState(), next) });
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
   * Zooms so that what was at `from` in the view `then` comes to lie at `to`. Both points are measured
   * from the middle of the window.
   */
  function enlarge(then: EditorView, target: number, from: Point, to: Point) {
    const { activeTool } = session.store.getState();
    if (activeTool === 'outpaint') return;
    const zoom = Math.round(clamp(target, MIN_ZOOM_PERCENT, MAX_ZOOM_PERCENT) * 10) / 10;
    const growth = zoom / then.zoomPercent;
    const { imageWidth, contentWidth } = then.zoomLayout;
    // In the comparison, each half has a middle of its own, which moves as the halves grow.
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

  /** Zooms around `anchor`, which is measured from the middle of the window. */
  const setZoom = (target: number, anchor: Point = { x: 0, y: 0 }) =>
    enlarge(getState(), target, anchor, anchor);

  /** Animates the next changes of the view, unless a drag is moving it. */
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
