import { clamp } from '../../../shared/clamp.ts';

/** The values that a slider can have. */
export interface SliderScale {
  min: number;
  max: number;
  step: number;
  /** The only allowed values, in ascending order. */
  allowed?: readonly number[];
}

interface ScaleOptions {
  min?: number;
  max?: number;
  step?: number;
  steps?: readonly unknown[];
}

export function scaleOf({ min = 0, max = 100, step = 1, steps = [] }: ScaleOptions): SliderScale {
  const allowed = [...new Set(steps.map(Number))].sort((a, b) => a - b);
  const [first, last] = [allowed[0], allowed.at(-1)];
  if (first === undefined || last === undefined || first === last) return { min, max, step };
  return { min: first, max: last, step, allowed };
}

export const fractionOf = ({ min, max }: SliderScale, value: number) =>
  max === min ? 0 : (value - min) / (max - min);

/** Removes rounding errors: steps such as 0.1 don't add up exactly. */
const exact = (value: number) => Number(value.toPrecision(12));

export const nearest = (values: readonly number[], raw: number) =>
  values.reduce((a, b) => (Math.abs(b - raw) < Math.abs(a - raw) ? b : a));

/** The allowed value that is nearest to a place on the slider. */
export function snap({ min, max, step, allowed }: SliderScale, raw: number) {
  if (allowed) return nearest(allowed, raw);
  return clamp(exact(min + step * Math.round((raw - min) / step)), min, max);
}

/** All values of the slider, for drawing a mark at each. */
export const stopsOf = ({ min, max, step, allowed }: SliderScale): readonly number[] =>
  allowed ??
  Array.from({ length: Math.round((max - min) / step) + 1 }, (_, index) =>
    Math.min(max, exact(min + index * step)),
  );

/**
 * Like `snap`, for one end of a range: only values that `isFree` allows, so that the ends keep their
 * distance.
 */
export function snapApart(scale: SliderScale, raw: number, isFree: (value: number) => boolean) {
  const free = stopsOf(scale).filter(isFree);
  return free.length > 0 ? nearest(free, raw) : undefined;
}
