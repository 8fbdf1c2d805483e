import { shallow } from 'zustand/shallow';
import type { Size } from '../model/geometry.ts';

const MAX_PREVIEW_PIXEL_RATIO = 2;
/** The longest time for a preview while a slider moves. */
const QUICK_MS = 50;

/**
 * Chooses the resolution of previews: as fine as the screen shows it, but while something moves no finer
 * than this computer can draw in time.
 */
export function createPreviewQuality() {
  let pixelsPerMs = Number.POSITIVE_INFINITY;

  /** The possible sizes, the finest one first. `shown` is the picture's size at 100 %. */
  function sizesFor(shown: Size, viewScale: number, natural: Size) {
    const screen = Math.min(MAX_PREVIEW_PIXEL_RATIO, devicePixelRatio);
    // The size grows in steps, so that zooming doesn't draw the picture again with each move of the
    // wheel.
    const enlarged = screen * 2 ** (Math.ceil(2 * Math.log2(viewScale) - 0.01) / 2);
    return [enlarged, screen, screen / 2, screen / 4].map((scale) => ({
      // Never larger than the file.
      width: Math.max(1, Math.min(natural.width, Math.round(shown.width * scale))),
      height: Math.max(1, Math.min(natural.height, Math.round(shown.height * scale))),
    }));
  }

  return {
    learn({ width, height }: Size, ms: number) {
      pixelsPerMs = (width * height) / ms;
    },

    /** The finest size, for a picture at rest. */
    finest: (...picture: Parameters<typeof sizesFor>) => sizesFor(...picture)[0] as Size,

    /**
     * The size for a picture in motion, with the time after which to give up. The coarsest size has no
     * limit.
     */
    quickest(...picture: Parameters<typeof sizesFor>): { size: Size; maxMs?: number } {
      const sizes = sizesFor(...picture);
      const coarsest = sizes.at(-1) as Size;
      const size =
        sizes.find(({ width, height }) => width * height <= pixelsPerMs * QUICK_MS) ?? coarsest;
      return shallow(size, coarsest) ? { size } : { size, maxMs: QUICK_MS };
    },
  };
}
