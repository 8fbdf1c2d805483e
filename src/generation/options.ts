/*
 * Carries a setting over to a model with other options. Text is matched exactly first, then as an
 * aspect ratio, then as a picture height, and falls back to the first option. Plain numbers are
 * compared by difference, ratios and heights by proportion.
 */
import { parseAspectRatio } from '../canvas/model/aspect-ratio.ts';

/** Finds the option nearest to a value that another model offered. */
export function snapOption(value: unknown, options: readonly string[] | undefined) {
  if (!options?.length) return undefined;
  const wanted = String(value ?? '');
  return (
    findOptionIgnoringCase(wanted, options) ??
    nearest(parseAspectRatio(wanted), options, parseAspectRatio) ??
    nearest(resolutionHeight(wanted), options, resolutionHeight) ??
    options[0]
  );
}

export function snapNumberOption(value: unknown, options: readonly number[] | undefined) {
  if (!options?.length) return undefined;
  // Numeric text such as "5" isn't converted. It gets the first option too.
  if (typeof value !== 'number' || !Number.isFinite(value)) return options[0];
  const distance = (option: number) => Math.abs(option - value);
  // The strict comparison keeps the earlier option in a tie: 7 with the options 6 and 8 gives 6.
  return options.reduce((best, option) => (distance(option) < distance(best) ? option : best));
}

export const normalizeOptionValue = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase();

export function findOptionIgnoringCase(value: unknown, options: readonly string[] | undefined) {
  const wanted = normalizeOptionValue(value);
  // A blank value matches nothing, not even a blank option.
  return wanted ? options?.find((option) => normalizeOptionValue(option) === wanted) : undefined;
}

export const findClosestAspectRatioOption = (
  ratio: number | undefined,
  options: readonly string[],
  fallback: string,
) => nearest(ratio, options, parseAspectRatio) ?? fallback;

/** By proportion, so that half and double are equally far; the earlier option wins a tie. */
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
    // For a height of 1080, "720p" and "2K" (1440) are both 360 away, but the logarithms give
    // about 0.41 and 0.29, so "2K" wins.
    const distance = Math.abs(Math.log(value / size));
    if (!best || distance < best.distance) best = { option, distance };
  }
  return best?.option;
}

/** The picture height that a label such as "1080p", "2K" or "512" stands for. */
function resolutionHeight(label: string) {
  const match = /^(\d+)([kp])?$/i.exec(label.trim());
  if (!match) return undefined;
  const size = Number(match[1]);
  // A K size that the table lacks, such as "8K", gives undefined, and nearest() skips it.
  return match[2]?.toLowerCase() === 'k' ? HEIGHTS_OF_K[size] : size;
}

const HEIGHTS_OF_K: Readonly<Record<number, number>> = { 1: 1024, 2: 1440, 3: 1800, 4: 2160 };
