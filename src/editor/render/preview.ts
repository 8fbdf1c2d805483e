import { shallow } from 'zustand/shallow';
import { messageOf } from '../../../shared/failure.ts';
import {
  getImageEffectsUniforms,
  type ImageEffectsState,
  type ShownEffects,
} from '../../../shared/image-edit-effects.ts';
import type { Editor } from '../editor-context.tsx';
import { FULL_CROP_RECT } from '../model/crop-rect.ts';
import { isValidSize, type Size } from '../model/geometry.ts';
import { closeEffects, lossListeners, openPicture, renderEffects } from './effects.ts';
import { createPreviewQuality } from './preview-quality.ts';

interface Wish {
  imageUrl: string;
  width: number;
  height: number;
  effects: ImageEffectsState;
  shownEffects: ShownEffects;
}

/** After this time without a change, the picture is drawn in its finest size. */
const SETTLED_MS = 150;

/**
 * Keeps the preview canvas up to date. While one picture is being drawn, only the newest request waits,
 * so that a fast slider is followed as closely as possible.
 */
export function startPreview(canvas: HTMLCanvasElement, { session, view }: Editor) {
  const context = canvas.getContext('bitmaprenderer');
  const quality = createPreviewQuality();
  /** The request whose picture is shown or being drawn. */
  let answered: Wish | undefined;
  let drawnSize: Size | undefined;
  let running: { isQuick: boolean; aborting: AbortController } | undefined;
  let isOver = false;
  let ownError = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function wishNow(): Wish | undefined {
    const { source, displaySize, shownEffects } = view.getState();
    const { imageUrl, snapshot } = session.store.getState();
    if (isOver || !source || !isValidSize(displaySize)) return undefined;
    return { imageUrl, ...displaySize, effects: snapshot.effects, shownEffects };
  }

  function update() {
    clearTimeout(timer);
    const wish = wishNow();
    if (!wish) return;
    const isNew = !shallow(wish, answered);
    if (running) {
      if (isNew && !running.isQuick) running.aborting.abort();
      return;
    }
    const { viewScale } = view.getState();
    const { naturalSize } = session.store.getState();
    if (isNew) {
      const { size, maxMs } = quality.quickest(wish, viewScale, naturalSize);
      void draw(wish, size, true, maxMs);
      return;
    }
    const size = quality.finest(wish, viewScale, naturalSize);
    if (!shallow(size, drawnSize)) timer = setTimeout(draw, SETTLED_MS, wish, size, false);
  }

  async function draw(wish: Wish, size: Size, isQuick: boolean, maxMs?: number) {
    const since = performance.now();
    const aborting = new AbortController();
    running = { isQuick, aborting };
    answered = wish;
    const isWanted = () => !isOver && session.store.getState().imageUrl === wish.imageUrl;
    try {
      const image = await render(wish, { size, maxMs }, aborting.signal);
      if (image && isWanted()) show(image);
      // The first picture in a new size takes longer, so its time is not counted.
      if (image ? shallow(size, drawnSize) : isQuick) {
        quality.learn(size, performance.now() - since);
      }
      if (image) drawnSize = size;
      else answered = undefined;
    } catch (error) {
      drawnSize = size;
      if (isWanted()) tell(messageOf(error) || 'GPU image preview failed.');
    }
    running = undefined;
    update();
  }

  function show(image: ImageBitmap) {
    const { width, height } = image;
    // The drawing layer reads this canvas and its size.
    if (canvas.width !== width || canvas.height !== height)
      Object.assign(canvas, { width, height });
    context?.transferFromImageBitmap(image);
    view.setState(({ renderCount }) => ({ renderCount: renderCount + 1 }));
    tell('');
  }

  /** Shows an error of the preview, and removes it when the next picture succeeds. */
  function tell(error: string) {
    const { store } = session;
    if (error || (ownError && store.getState().error === ownError)) store.setState({ error });
    ownError = error;
  }

  function drawAgain() {
    answered = undefined;
    update();
  }
  lossListeners.add(drawAgain);
  const subscriptions = [session.store.subscribe(update), view.subscribe(update)];
  update();
  return () => {
    isOver = true;
    clearTimeout(timer);
    for (const unsubscribe of subscriptions) unsubscribe();
    lossListeners.delete(drawAgain);
    closeEffects();
  };
}

async function render(
  { imageUrl, width, height, effects, shownEffects }: Wish,
  limits: { size: Size; maxMs?: number },
  signal: AbortSignal,
) {
  const picture = await openPicture(imageUrl);
  const values = getImageEffectsUniforms(effects, shownEffects);
  const shownSize = { width, height };
  return renderEffects({ picture, part: FULL_CROP_RECT, shownSize, values, ...limits }, signal);
}
