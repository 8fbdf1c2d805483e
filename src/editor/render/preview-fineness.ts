import { shallow } from 'zustand/shallow';
import type { Size } from '../model/geometry.ts';

const MAX_PIXEL_RATIO = 2;
/** What a slider in motion can wait for. */
const QUICK_MS = 50;

/** How fine a preview is drawn: as fine as can be seen, and in motion no finer than the machine can follow. */
export function createFineness() {
  let pixelsPerMs = Number.POSITIVE_INFINITY;

  /** `shown` is the picture at 100 %, which the view enlarges. The finest comes first. */
  function sizesFor(shown: Size, viewScale: number, natural: Size) {
    const screen = Math.min(MAX_PIXEL_RATIO, devicePixelRatio);
    // In steps, so that it isn't drawn anew with each move of a wheel.
    const enlarged = screen * 2 ** (Math.ceil(2 * Math.log2(viewScale) - 0.01) / 2);
    return [enlarged, screen, screen / 2, screen / 4].map((scale) => ({
      // More than the file has would show nothing more.
      width: Math.max(1, Math.min(natural.width, Math.round(shown.width * scale))),
      height: Math.max(1, Math.min(natural.height, Math.round(shown.height * scale))),
    }));
  }

  return {
    learn({ width, height }: Size, ms: number) {
      pixelsPerMs = (width * height) / ms;
    },

    /** As fine as can be seen: for a person at rest. */
    finest: (...picture: Parameters<typeof sizesFor>) => sizesFor(...picture)[0] as Size,

    /** What takes longer than it may is to be given up; the coarsest may take as long as it needs. */
    quickest(...picture: Parameters<typeof sizesFor>): { size: Size; maxMs?: number } {
      const sizes = sizesFor(...picture);
      const coarsest = sizes.at(-1) as Size;
      const size =
        sizes.find(({ width, height }) => width * height <= pixelsPerMs * QUICK_MS) ?? coarsest;
      return shallow(size, coarsest) ? { size } : { size, maxMs: QUICK_MS };
    },
  };
}
