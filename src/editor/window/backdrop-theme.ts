/*
 * Decides whether the picture behind the rail is bright by drawing just that part of it, with the
 * current pan, turn, mirroring and zoom, onto a tiny canvas and averaging the pixels.
 */
import { RAIL_WIDTH } from '../view-layout.ts';
import type { EditorView } from '../view-state.ts';

const SAMPLE = { width: 16, height: 48 };
/** The brightness, from 0 to 255, above which a picture counts as bright. */
const BRIGHT = 204;

/**
 * The theme for controls that lie over the picture: dark icons over a bright picture. Undefined where no
 * picture is behind them.
 */
export function sampleRailBackdropTone(
  column: { left: number; top: number; height: number },
  { thumbnail, stage, zoomLayout, displaySize: { width, height }, ...view }: EditorView,
) {
  const { contentWidth, contentHeight } = zoomLayout;
  // Both sides are measured from the middle of the stage, where the content is centred.
  const fromMiddle = column.left + RAIL_WIDTH / 2 - stage.width / 2;
  if (!thumbnail || Math.abs(fromMiddle) > contentWidth / 2) return undefined;

  const canvas = new OffscreenCanvas(SAMPLE.width, SAMPLE.height);
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) return undefined;
  // From here each step moves the coordinates from the sample towards the picture, so the order
  // matters. The clip is set before the turn, which keeps the visible frame upright while the
  // picture rotates inside it.
  context.scale(SAMPLE.width / RAIL_WIDTH, SAMPLE.height / column.height);
  context.translate(stage.width / 2 - column.left, stage.height / 2 - column.top);
  context.rect(-contentWidth / 2, -contentHeight / 2, contentWidth, contentHeight);
  context.clip();
  context.translate(view.frameOffset.x, view.frameOffset.y);
  context.rotate((view.angle * Math.PI) / 180);
  context.scale(view.viewScale * view.mirror.x, view.viewScale * view.mirror.y);
  context.drawImage(thumbnail, -width / 2, -height / 2, width, height);
  return isBright(context.getImageData(0, 0, SAMPLE.width, SAMPLE.height)) ? 'light' : 'dark';
}

function isBright({ data }: ImageData) {
  let light = 0;
  let covered = 0;
  for (let i = 0; i < data.length; i += 4) {
    const [red = 0, green = 0, blue = 0, alpha = 0] = data.subarray(i, i + 4);
    // Weighting by alpha leaves transparent pixels out of the average.
    light += (0.2126 * red + 0.7152 * green + 0.0722 * blue) * alpha;
    covered += alpha;
  }
  // Compares without dividing. One opaque white and one opaque black pixel give 65025 against 204
  // * 510 = 104040, so they don't count as bright.
  return covered > 0 && light >= BRIGHT * covered;
}
