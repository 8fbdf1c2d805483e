import { clamp } from '../../../shared/clamp.ts';

/** How one number of a colour is written, and how far it goes. */
export interface ColorNumberOptions {
  hasPercent?: boolean;
  /** Without it, only whole numbers are written. */
  decimals?: number;
  min?: number;
  max?: number;
  /** Beyond the last number comes the first, as with degrees; it needs both ends. */
  wrap?: boolean;
}

/** From the start of the text: "12px" is 12. */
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
