import { findOptionIgnoringCase, nearestNumber } from '../options.ts';
import { parseAspectRatioLabel } from './aspect-ratio.ts';

/** The height that "Auto" and unknown sizes count as. The nearest options are 720p and 1K. */
const AUTOMATIC_HEIGHT = 800;

/** Finds the option nearest to a value that another model offered. */
export function snapOption(value: unknown, options: readonly string[] | undefined) {
  if (!options?.length) return undefined;
  const wanted = String(value ?? '');
  return (
    findOptionIgnoringCase(wanted, options) ??
    nearest(parseAspectRatioLabel(wanted), options, parseAspectRatioLabel) ??
    nearest(resolutionHeight(wanted) ?? AUTOMATIC_HEIGHT, options, resolutionHeight) ??
    options[0]
  );
}

/**
 * The smallest size in which nothing of a clip with this height is lost, or else the largest. Some clips
 * are a few lines higher or lower than their size is called.
 */
export function findCoveringSize(height: number, options: readonly string[]) {
  const sizes = options
    .map((option) => ({ option, lines: resolutionHeight(option) ?? 0 }))
    .sort((a, b) => a.lines - b.lines);
  return (sizes.find(({ lines }) => lines > height * 0.95) ?? sizes.at(-1))?.option;
}

export function snapNumberOption(value: unknown, options: readonly number[] | undefined) {
  if (!options?.length) return undefined;
  return Number.isFinite(value) ? nearestNumber(value as number, options) : options[0];
}

export const findClosestAspectRatioOption = (
  ratio: number | undefined,
  options: readonly string[],
  fallback: string,
) => nearest(ratio, options, parseAspectRatioLabel) ?? fallback;

/**
 * The aspect ratio if it is offered, else the nearest one to it or, for "Auto", to that of the inputs.
 */
export function repairAspectRatio(
  ratio: string | undefined,
  options: readonly string[],
  inputRatio: number | undefined,
) {
  const [first] = options;
  if (first === undefined) return ratio;
  return (
    findOptionIgnoringCase(ratio, options) ??
    findClosestAspectRatioOption(parseAspectRatioLabel(ratio) ?? inputRatio, options, first)
  );
}

/** The nearest option by proportion: half and double are equally far. The earlier option wins a tie. */
function nearest(
  value: number | undefined,
  options: readonly string[],
  read: (option: string) => number | undefined,
) {
  if (!value || value < 0) return undefined;
  let best: { option: string; distance: number } | undefined;
  for (const option of options) {
    const size = read(option);
    if (!size) continue;
    const distance = Math.abs(Math.log(value / size));
    if (!best || distance < best.distance) best = { option, distance };
  }
  return best?.option;
}

/** The picture height in pixels for a label such as "1080p", "0.5K" or "512". */
function resolutionHeight(label: string) {
  const match = /^(\d+(?:\.\d+)?)([kp])?$/i.exec(label.trim());
  if (!match) return undefined;
  const size = Number(match[1]);
  return match[2]?.toLowerCase() === 'k' ? HEIGHTS_OF_K[size] : size;
}

const HEIGHTS_OF_K: Readonly<Record<number, number>> = {
  0.5: 512,
  1: 1024,
  2: 1440,
  3: 1800,
  4: 2160,
};
