type Size = readonly [width: number, height: number];

/** By aspect ratio: what Runware documents, and always "16:9". */
export type Sizes = Record<string, Size>;
/** By resolution. */
export type SizeTable = Record<string, Sizes>;

const STEP = 32;

/**
 * Width and height for an aspect ratio. An upright picture is a wide one turned; one of an
 * undocumented shape gets the area of the 16:9 picture, in steps that every model takes.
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
