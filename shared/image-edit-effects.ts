/*
 * Turns the state of the picture editor into a flat table of numbers for the shaders. The lists of
 * adjustments and filters give the ids, the types and the default state; UNIFORMS and the recipes
 * then say how a dial or a filter becomes shader values. Dial values are scaled and limited on the
 * way, while recipe values are already in shader units. The two sets stay apart in the result, and
 * the filter's strength travels beside them as filterMix.
 */
import { clamp } from './clamp.ts';
import { fieldsOf } from './fields.ts';

/** The adjustments of the picture editor, in the order of its dials. */
const SIGNED = { min: -100, max: 100, defaultValue: 0 };
/**
 * For dials without a negative side. An adjustment that uses this range is also marked isPositive
 * in UNIFORMS; the two have to agree, or the dial and the shader value would cover different
 * ranges.
 */
const POSITIVE = { min: 0, max: 100, defaultValue: 0 };
/**
 * The order also decides the key order of the default adjustments, and so the JSON text by which
 * states are compared.
 */
export const IMAGE_ADJUSTMENTS = [
  { id: 'exposure', label: 'Exposure', ...SIGNED },
  { id: 'brilliance', label: 'Brilliance', ...SIGNED },
  { id: 'highlights', label: 'Highlights', ...SIGNED },
  { id: 'shadows', label: 'Shadows', ...SIGNED },
  { id: 'contrast', label: 'Contrast', ...SIGNED },
  { id: 'brightness', label: 'Brightness', ...SIGNED },
  { id: 'black-point', label: 'Black Point', ...SIGNED },
  { id: 'saturation', label: 'Saturation', ...SIGNED },
  { id: 'vibrance', label: 'Vibrance', ...SIGNED },
  { id: 'warmth', label: 'Warmth', ...SIGNED },
  { id: 'tint', label: 'Tint', ...SIGNED },
  { id: 'sharpness', label: 'Sharpness', ...POSITIVE },
  { id: 'definition', label: 'Definition', ...POSITIVE },
  { id: 'noise-reduction', label: 'Noise Reduction', ...POSITIVE },
  { id: 'vignette', label: 'Vignette', ...SIGNED },
] as const;
export type ImageAdjustmentId = (typeof IMAGE_ADJUSTMENTS)[number]['id'];

export const IMAGE_FILTERS = [
  { id: 'original', label: 'Original' },
  { id: 'vivid', label: 'Vivid' },
  { id: 'vivid-warm', label: 'Vivid Warm' },
  { id: 'vivid-cool', label: 'Vivid Cool' },
  { id: 'dramatic', label: 'Dramatic' },
  { id: 'dramatic-warm', label: 'Dramatic Warm' },
  { id: 'dramatic-cool', label: 'Dramatic Cool' },
  { id: 'mono', label: 'Mono' },
  { id: 'silvertone', label: 'Silvertone' },
  { id: 'noir', label: 'Noir' },
] as const;
export type ImageFilterId = (typeof IMAGE_FILTERS)[number]['id'];

/**
 * The settings of the picture editor. Their keys always have the same order, because two states are
 * compared as JSON text.
 */
export interface ImageEffectsState {
  adjustments: Record<ImageAdjustmentId, number>;
  activeFilter: ImageFilterId;
  /** The strength of each filter, which is kept while another filter is chosen. */
  filterIntensities: Record<ImageFilterId, number>;
}

/**
 * Keys keep the order of the entries. The cast isn't checked, so the entries must cover every id
 * themselves.
 */
const tableOf = <Id extends string>(entries: readonly (readonly [Id, number])[]) =>
  Object.fromEntries(entries) as Record<Id, number>;

/**
 * Builds new tables on each call, so a caller can change one state without touching another.
 */
export const createDefaultImageEffectsState = (): ImageEffectsState => ({
  adjustments: tableOf(IMAGE_ADJUSTMENTS.map(({ id, defaultValue }) => [id, defaultValue])),
  activeFilter: 'original',
  filterIntensities: tableOf(IMAGE_FILTERS.map(({ id }) => [id, 100])),
});

/** The shader variables, each with the adjustment that sets it, its scale and its limit. */
const UNIFORMS = {
  exposure: { of: 'exposure', scale: 2, bound: 2.5 },
  brilliance: { of: 'brilliance', scale: 1, bound: 1 },
  highlights: { of: 'highlights', scale: 1, bound: 1 },
  shadows: { of: 'shadows', scale: 1, bound: 1 },
  contrast: { of: 'contrast', scale: 0.8, bound: 1 },
  brightness: { of: 'brightness', scale: 1, bound: 1 },
  blackPoint: { of: 'black-point', scale: 0.8, bound: 1 },
  saturation: { of: 'saturation', scale: 1, bound: 1 },
  vibrance: { of: 'vibrance', scale: 1, bound: 1 },
  warmth: { of: 'warmth', scale: 1, bound: 1 },
  tint: { of: 'tint', scale: 1, bound: 1 },
  sharpness: { of: 'sharpness', scale: 1, isPositive: true },
  definition: { of: 'definition', scale: 1, isPositive: true },
  noiseReduction: { of: 'noise-reduction', scale: 1, isPositive: true },
  vignette: { of: 'vignette', scale: 1, bound: 1 },
  grayscale: undefined,
} as const satisfies Record<
  string,
  { of: ImageAdjustmentId; scale: number; bound?: number; isPositive?: boolean } | undefined
>;
export type UniformKey = keyof typeof UNIFORMS;
export const UNIFORM_KEYS = Object.keys(UNIFORMS) as UniformKey[];

const VIVID = { brilliance: 0.18, contrast: 0.14, definition: 0.1 };
const DRAMATIC = {
  highlights: -0.24,
  shadows: -0.18,
  contrast: 0.32,
  blackPoint: 0.1,
  definition: 0.28,
};
/**
 * A filter without an entry here, such as original, changes nothing. Keys are plain strings to the
 * compiler: a misspelled one still compiles, and its filter then gets a filterMix of 0.
 */
const FILTER_UNIFORM_RECIPES: Record<string, Partial<Record<UniformKey, number>>> = {
  vivid: { ...VIVID, saturation: 0.08, vibrance: 0.36 },
  'vivid-warm': { ...VIVID, saturation: 0.08, vibrance: 0.34, warmth: 0.2 },
  'vivid-cool': { ...VIVID, saturation: 0.06, vibrance: 0.34, warmth: -0.2 },
  dramatic: { ...DRAMATIC, saturation: -0.1 },
  'dramatic-warm': { ...DRAMATIC, saturation: -0.12, warmth: 0.2 },
  'dramatic-cool': { ...DRAMATIC, saturation: -0.14, warmth: -0.2 },
  mono: { contrast: 0.08, grayscale: 1 },
  silvertone: { highlights: 0.08, contrast: 0.2, brightness: 0.12, definition: 0.1, grayscale: 1 },
  noir: {
    highlights: -0.12,
    contrast: 0.58,
    brightness: -0.08,
    blackPoint: 0.3,
    definition: 0.12,
    grayscale: 1,
  },
};

/**
 * Must match the names that filterKey builds, such as filterBlackPoint for blackPoint.
 */
type FilterUniform = `filter${Capitalize<UniformKey>}`;
/**
 * The values for the shaders: the person's adjustments, the filter's, and the strength of the
 * filter.
 */
export type ImageEffectsUniforms = Record<UniformKey | FilterUniform | 'filterMix', number>;

export interface ShownEffects {
  /** An adjustment to leave out, so that the picture can be compared with and without it. */
  omitAdjustment?: ImageAdjustmentId;
  /**
   * Sets filterMix and all filter values to 0; the person's adjustments stay.
   */
  omitFilter?: boolean;
}

/** Rounds to four decimals. Adding 0 turns -0 into 0. */
const round = (value: number) => Number(value.toFixed(4)) + 0;
/**
 * Text that isn't a number, undefined and NaN become 0, so they can't reach the shaders.
 */
const numberOf = (value: unknown) => Number(value) || 0;

export function getImageEffectsUniforms(
  state?: Partial<ImageEffectsState>,
  { omitAdjustment, omitFilter = false }: ShownEffects = {},
): ImageEffectsUniforms {
  const { adjustments, filterIntensities } = fieldsOf(state);
  const chosen = (key: UniformKey) => {
    const control = UNIFORMS[key];
    // grayscale has no dial, so its own value is 0 here and just a recipe can raise
    // filterGrayscale.
    if (!control || control.of === omitAdjustment) return 0;
    // Limits the dial before scaling: an exposure of 250 counts as 100, becomes 1 and is sent as
    // 2, while -35 becomes -0.35 and is sent as -0.7.
    const value = clamp(numberOf(fieldsOf(adjustments)[control.of]), -100, 100) / 100;
    // A stored -40 for sharpness ends as 0. The check also narrows the type, since just the other
    // entries have a bound.
    if ('isPositive' in control) return Math.max(0, value);
    return clamp(value * control.scale, -control.bound, control.bound);
  };
  const look = state?.activeFilter || 'original';
  // Asks for an own key, because a saved name like constructor would otherwise find an inherited
  // member and count as a filter.
  const isLook = !omitFilter && Object.hasOwn(FILTER_UNIFORM_RECIPES, look);
  const recipe = isLook ? FILTER_UNIFORM_RECIPES[look] : undefined;
  // A missing strength means full strength, but a stored 0 is kept and gives a filterMix of 0.
  const intensity = fieldsOf(filterIntensities)[look] ?? 100;
  const filterKey = (key: UniformKey) =>
    `filter${key[0]?.toUpperCase()}${key.slice(1)}` as FilterUniform;
  // Each uniform is present even when it is 0. Recipe values aren't multiplied by the strength:
  // noir at 40 sends filterContrast 0.58 with filterMix 0.4.
  return Object.fromEntries([
    ...UNIFORM_KEYS.map((key) => [key, round(chosen(key))]),
    ['filterMix', recipe ? round(clamp(numberOf(intensity), 0, 100) / 100) : 0],
    ...UNIFORM_KEYS.map((key) => [filterKey(key), round(recipe?.[key] ?? 0)]),
  ]) as ImageEffectsUniforms;
}
