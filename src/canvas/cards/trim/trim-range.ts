import { clamp } from '../../../../shared/clamp.ts';

/** In seconds. */
export interface TrimRange {
  start: number;
  end: number;
}

/** What is taken hold of: one end of the range, or all of it. */
export type TrimGrip = 'start' | 'end' | 'range';

export const SHORTEST = 0.1;

/** The stored range as far as the recording goes; all of it when nothing is stored. */
export function fitRange(start = 0, end = 0, duration = 0): TrimRange {
  const from = Math.min(start, Math.max(duration - SHORTEST, 0));
  return { start: from, end: Math.min(Math.max(end || duration, from + SHORTEST), duration) };
}

/** The range once its end, or its beginning, was moved to the time. */
export function moveRange(
  grip: TrimGrip,
  { start, end }: TrimRange,
  time: number,
  duration: number,
): TrimRange {
  if (grip === 'start') return { start: clamp(time, 0, Math.max(end - SHORTEST, 0)), end };
  if (grip === 'end') return { start, end: clamp(time, start + SHORTEST, duration) };
  const length = Math.max(SHORTEST, end - start);
  const from = clamp(time, 0, Math.max(duration - length, 0));
  return { start: from, end: from + length };
}

/** The range with the length that somebody has written; the same one when that is no length. */
export function resizeRange(range: TrimRange, written: string, duration: number): TrimRange {
  const wanted = Number(written);
  if (!(wanted > 0) || !Number.isFinite(wanted) || duration === 0) return range;
  const length = Math.max(SHORTEST, Math.min(wanted, Math.max(duration - range.start, SHORTEST)));
  return { ...range, end: Math.min(range.start + length, duration) };
}

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** A time to the hundredth, such as "01:05.25". */
export function exactClockText(seconds: number) {
  if (!Number.isFinite(seconds) || seconds <= 0) return '00:00.00';
  // What was reckoned in seconds may lie a hair below its hundredth.
  const hundredths = Math.floor(seconds * 100 + 1e-6);
  const minutes = Math.floor(hundredths / 6000);
  const rest = hundredths % 6000;
  return `${twoDigits(minutes)}:${twoDigits(Math.floor(rest / 100))}.${twoDigits(rest % 100)}`;
}
