import { clamp } from '../../../shared/clamp.ts';
import type { PenPoint } from '../model/doodles.ts';
import type { Size } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';
import { longSideUnits } from './picture-space.ts';
import { easeResponse } from './stroke-curve.ts';

/** The speed at which a line is thinnest, in lengths of the picture's longer side per millisecond. */
const FULL_SPEED = 0.001;

interface PenSample extends Point {
  time: number;
  pressure: number;
}

/**
 * The next point of a pen stroke with its width: fast movement makes the line thinner, pressure makes it
 * thicker.
 */
export function samplePenPoint(
  sample: PenSample,
  before: PenPoint | undefined,
  size: number,
  velocityResponse: number,
  picture: Size,
): PenPoint {
  const time = Number.isFinite(sample.time) ? sample.time : 0;
  // A mouse, which can't measure pressure, reports 0.
  const pressure = sample.pressure > 0 ? clamp(sample.pressure, 0.15, 1) : 0.5;
  let width = size * (0.85 + 0.3 * pressure);
  if (before) {
    const { distance } = longSideUnits(picture);
    const speed = distance(sample, before) / Math.max(1, time - before.time);
    const haste = clamp(speed / FULL_SPEED, 0, 1);
    width *= 1 + easeResponse(velocityResponse) * (0.5 - 0.65 * haste);
  }
  return {
    x: clamp(sample.x, 0, 1),
    y: clamp(sample.y, 0, 1),
    time,
    pressure,
    width: clamp(width, 0.35 * size, 1.65 * size),
  };
}
