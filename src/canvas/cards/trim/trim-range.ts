import { clamp } from '../../../../shared/clamp.ts';

/** The part of a recording to keep, in seconds. */
export interface TrimRange {
  start: number;
  end: number;
}

/** What is being dragged: one end of the range, or the whole range. */
export type TrimGrip = 'start' | 'end' | 'range';

export const SHORTEST = 0.1;

/** The stored range, cut to the recording's length. Without a stored range, the whole recording. */
export function fitRange(start = 0, end = 0, duration = 0): TrimRange {
  const from = Math.min(start, Math.max(duration - SHORTEST, 0));
  return { start: from, end: Math.min(Math.max(end || duration, from + SHORTEST), duration) };
}

/** The range after one of its ends, or all of it, was moved to this time. */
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

/** The range with the length that a person has typed; unchanged when the text is no length. */
export function resizeRange(range: TrimRange, written: string, duration: number): TrimRange {
  const wanted = Number(written);
  if (!(wanted > 0) || !Number.isFinite(wanted) || duration === 0) return range;
  const length = Math.max(SHORTEST, Math.min(wanted, Math.max(duration - range.start, SHORTEST)));
  return { ...range, end: Math.min(range.start + length, duration) };
}

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** Writes a time with hundredths, such as "01:05.25". */
export function exactClockText(seconds: number) {
  if (!Number.isFinite(seconds) || seconds <= 0) return '00:00.00';
  // Rounding errors may put a time just below its hundredth.
  const hundredths = Math.floor(seconds * 100 + 1e-6);
  const minutes = Math.floor(hundredths / 6000);
  const rest = hundredths % 6000;
  return `${twoDigits(minutes)}:${twoDigits(Math.floor(rest / 100))}.${twoDigits(rest % 100)}`;
}
