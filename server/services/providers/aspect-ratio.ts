import { COMMON_ASPECT_RATIOS } from '../../../shared/catalog/common.ts';
import { clamp } from '../../../shared/clamp.ts';
import { messageOf } from '../../../shared/failure.ts';
import { findClosestAspectRatioOption } from '../../../shared/models/nearest-option.ts';
import { openPicture } from '../../utils/pictures.ts';
import { imageInputToBuffer, isAutoAspectRatio } from '../library/imageHelpers.ts';

type ImageInputs = string | null | undefined | readonly string[];

const OPENAI_LONG_EDGE = 1536;
const OPENAI_STEP = 16;
const OPENAI_WIDEST = 3;

/**
 * Width divided by height, for a text such as `3:2` or `1500x1000`; null for "auto" and other
 * texts.
 */
export function parseAspectRatioValue(value: unknown): number | null {
  if (isAutoAspectRatio(value)) return null;
  const text = String(value).trim();
  const [, width, height] =
    /^(\d+(?:\.\d+)?):(\d+(?:\.\d+)?)$/.exec(text) ?? /^(\d+)x(\d+)$/i.exec(text) ?? [];
  return Number(width) > 0 && Number(height) > 0 ? Number(width) / Number(height) : null;
}

/** The size of a picture as people see it. A photo taken upright may be stored on its side. */
export async function getImageDimensions(input: string) {
  try {
    const bytes = imageInputToBuffer(input);
    if (!bytes) return null;
    const { width, height } = (await (await openPicture(bytes)).metadata()).autoOrient;
    return width && height ? { width, height } : null;
  } catch (error) {
    console.warn('Could not read image dimensions for aspect-ratio auto mode:', messageOf(error));
    return null;
  }
}

const isSize = (value: number) => Number.isFinite(value) && value > 0;

export function getClosestSupportedAspectRatio(
  width: number,
  height: number,
  supportedRatios: readonly string[],
  fallback = '1:1',
): string {
  const ratio = isSize(width) && isSize(height) ? width / height : undefined;
  return findClosestAspectRatioOption(ratio, supportedRatios, fallback);
}

/** The size of the first input that can be read. */
async function firstDimensions(inputs: ImageInputs) {
  for (const input of typeof inputs === 'string' ? [inputs] : (inputs ?? [])) {
    const dimensions = input ? await getImageDimensions(input) : null;
    if (dimensions) return dimensions;
  }
  return null;
}

export async function inferClosestAspectRatioFromImageInputs(
  inputs: ImageInputs,
  supportedRatios: readonly string[],
  fallback = '1:1',
): Promise<string> {
  const size = await firstDimensions(inputs);
  if (!size) return fallback;
  return getClosestSupportedAspectRatio(size.width, size.height, supportedRatios, fallback);
}

/**
 * The aspect ratio to send to a provider. "Auto" becomes that of the input pictures, unless the
 * provider supports "auto" itself.
 */
export async function resolveProviderAspectRatio({
  aspectRatio,
  imageInputs,
  supportedRatios,
  fallback = '1:1',
  nativeAuto = false,
}: {
  aspectRatio?: string | null;
  imageInputs?: ImageInputs;
  supportedRatios: readonly string[];
  fallback?: string;
  nativeAuto?: boolean;
}): Promise<string> {
  if (aspectRatio && !isAutoAspectRatio(aspectRatio)) return aspectRatio;
  if (nativeAuto) return 'Auto';
  const ratio = await inferClosestAspectRatioFromImageInputs(
    imageInputs,
    supportedRatios,
    fallback,
  );
  console.log(`[Image Gen] Auto aspect ratio inferred as ${ratio}`);
  return ratio;
}

/** The size for these proportions that OpenAI's image models accept, such as `1536x864`. */
export function getOpenAICustomSizeForDimensions(width: number, height: number): string | null {
  if (!isSize(width) || !isSize(height)) return null;
  const ratio = clamp(width / height, 1 / OPENAI_WIDEST, OPENAI_WIDEST);
  const toStep = (side: number) => Math.round(side / OPENAI_STEP) * OPENAI_STEP;
  return ratio >= 1
    ? `${OPENAI_LONG_EDGE}x${toStep(OPENAI_LONG_EDGE / ratio)}`
    : `${toStep(OPENAI_LONG_EDGE * ratio)}x${OPENAI_LONG_EDGE}`;
}

export async function inferOpenAICustomSizeFromImageInputs(inputs: ImageInputs) {
  const dimensions = await firstDimensions(inputs);
  if (!dimensions) return null;
  const { width, height } = dimensions;
  const size = getOpenAICustomSizeForDimensions(width, height);
  console.log(`[Image Gen] Auto aspect ratio inferred OpenAI size ${size} from ${width}x${height}`);
  return size;
}

export const mapAspectRatio = (ratio: string) =>
  COMMON_ASPECT_RATIOS.includes(ratio) ? ratio : '1:1';
