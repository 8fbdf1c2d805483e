type Size = readonly [width: number, height: number];

/** The sizes of a resolution by aspect ratio. "16:9" is always listed. */
export type Sizes = Record<string, Size>;
/** The sizes by resolution. */
export type SizeTable = Record<string, Sizes>;

const STEP = 32;

/**
 * The width and height for an aspect ratio. An upright size is a listed wide one turned by 90°. An
 * unlisted ratio gets the same area as 16:9, rounded to multiples of 32, which all models accept.
 */
export function sizeFor(known: Sizes, aspectRatio: string) {
  const [wide = 1, high = 1] = aspectRatio.split(':').map(Number);
  const turned = known[`${high}:${wide}`];
  const [width, height] = known[aspectRatio] ?? turned?.toReversed() ?? withShape(wide / high);
  return { width, height };

  function withShape(ratio: number) {
    const [width, height] = known['16:9']!;
    const area = width * height;
    return [Math.sqrt(area * ratio), Math.sqrt(area / ratio)].map(
      (length) => Math.round(length / STEP) * STEP,
    );
  }
}
