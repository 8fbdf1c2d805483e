import { clamp } from '../../../shared/clamp.ts';

/** How a number of a colour is written, and its limits. */
export interface ColorNumberOptions {
  hasPercent?: boolean;
  /** The number of decimals. Without it, the number is rounded to a whole one. */
  decimals?: number;
  min?: number;
  max?: number;
  /** Whether the smallest number follows the largest, as with degrees. This needs both limits. */
  wrap?: boolean;
}

/** Reads the number at the start of the text, such as 12 from "12px". */
export const readNumber = (text: string) => Number.parseFloat(text.replace('%', ''));

export const writeNumber = (value: number, { decimals, hasPercent }: ColorNumberOptions) =>
  `${decimals === undefined ? Math.round(value) : value.toFixed(decimals)}${hasPercent ? '%' : ''}`;

export function boundNumber(
  value: number,
  {
    min = Number.NEGATIVE_INFINITY,
    max = Number.POSITIVE_INFINITY,
    wrap = false,
  }: ColorNumberOptions,
) {
  const span = max - min;
  if (!wrap || !Number.isFinite(span) || span <= 0) return clamp(value, min, max);
  return ((((value - min) % span) + span) % span) + min;
}
