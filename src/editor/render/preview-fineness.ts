import type { Size } from '../model/geometry.ts';

const MAX_PIXEL_RATIO = 2;
/** What a slider in motion can wait for, and what a person at rest can. */
export const QUICK_MS = 50;
const PATIENT_MS = 800;

/** How fine a preview is drawn: as fine as can be seen, and no finer than the machine can follow. */
export function createFineness() {
  let pixelsPerMs = Number.POSITIVE_INFINITY;

  return {
    learn({ width, height }: Size, ms: number) {
      pixelsPerMs = (width * height) / ms;
    },

    /** `shown` is the picture at 100 %, which the view enlarges. */
    sizeFor(shown: Size, viewScale: number, natural: Size, isSettled: boolean): Size {
      const screen = Math.min(MAX_PIXEL_RATIO, devicePixelRatio);
      // In steps, so that it isn't drawn anew with each move of a wheel.
      const enlarged = screen * 2 ** (Math.round(2 * Math.log2(viewScale)) / 2);
      const canBeDrawnIn = (ms: number) => (scale: number) =>
        shown.width * shown.height * scale ** 2 <= pixelsPerMs * ms;
      const scale = isSettled
        ? ([enlarged].find(canBeDrawnIn(PATIENT_MS)) ?? screen)
        : ([enlarged, screen, screen / 2].find(canBeDrawnIn(QUICK_MS)) ?? screen / 4);
      // More than the file has would show nothing more.
      return {
        width: Math.max(1, Math.min(natural.width, Math.round(shown.width * scale))),
        height: Math.max(1, Math.min(natural.height, Math.round(shown.height * scale))),
      };
    },
  };
}
