import { openPicture } from '../../utils/pictures.ts';

const BASE_SIZES = new Map([
  ['4K', { width: 3840, height: 2160 }],
  ['1080p', { width: 1920, height: 1080 }],
  ['720p', { width: 1280, height: 720 }],
  ['512p', { width: 910, height: 512 }],
]);
const DEFAULT_RESOLUTION = '720p';
const LANDSCAPE = 16 / 9;
const SAME_RATIO = 0.002;
const RATIO = /^\s*(\d+(?:\.\d+)?)\s*:\s*(\d+(?:\.\d+)?)\s*$/;

/** Crops and scales a picture to the exact frame size of the video that starts with it. */
export async function normalizeImageForVeo(
  imageDataUrl: unknown,
  targetAspectRatio: string,
  targetResolution: string,
) {
  if (typeof imageDataUrl !== 'string' || !imageDataUrl) return null;
  const [header, mimeType] = /^data:(image\/[\w.+-]+);base64,/.exec(imageDataUrl) ?? [];
  if (!header) throw new Error('Invalid image input format for Veo (expected data URL)');
  const source = Buffer.from(imageDataUrl.slice(header.length), 'base64');
  const output = videoFrameSize(targetAspectRatio, targetResolution);

  const picture = await openPicture(source);
  const { width: sourceWidth, height: sourceHeight } = await picture.metadata();
  const buffer = await picture
    .autoOrient()
    .resize({ ...output, fit: 'cover', position: 'centre' })
    .jpeg({ quality: 92 })
    .toBuffer();
  console.log('[Veo Input Normalize]', {
    mimeType,
    sourceWidth,
    sourceHeight,
    targetAspectRatio,
    targetResolution,
    outputWidth: output.width,
    outputHeight: output.height,
  });
  return {
    mimeType: 'image/jpeg',
    imageBytes: buffer.toString('base64'),
    buffer,
    sourceWidth: sourceWidth || output.width,
    sourceHeight: sourceHeight || output.height,
    outputWidth: output.width,
    outputHeight: output.height,
    targetAspectRatio,
    targetResolution,
  };
}

export async function normalizeImageDataUrlForVeo(
  ...image: Parameters<typeof normalizeImageForVeo>
): Promise<string | null> {
  const normalized = await normalizeImageForVeo(...image);
  return normalized && `data:${normalized.mimeType};base64,${normalized.imageBytes}`;
}

const LONGEST_REFERENCE_SIDE = 1920;

/**
 * Scales a large reference picture down. It stays whole, whatever shape the clip has. Where the service
 * gives the clip the shape of the picture, `paddedTo` adds a margin up to the wanted aspect ratio.
 */
export async function fitReferenceImage(imageDataUrl: string, paddedTo?: string) {
  const [header] = /^data:image\/[\w.+-]+;base64,/.exec(imageDataUrl) ?? [];
  if (!header) return imageDataUrl;
  const source = Buffer.from(imageDataUrl.slice(header.length), 'base64');
  const size = { width: LONGEST_REFERENCE_SIDE, height: LONGEST_REFERENCE_SIDE };
  const picture = (await openPicture(source))
    .autoOrient()
    .flatten({ background: 'white' })
    .resize(
      paddedTo
        ? { ...videoFrameSize(paddedTo, DEFAULT_RESOLUTION), fit: 'contain', background: 'black' }
        : { ...size, fit: 'inside', withoutEnlargement: true },
    )
    .jpeg({ quality: 92 });
  return `data:image/jpeg;base64,${(await picture.toBuffer()).toString('base64')}`;
}

export function videoFrameSize(aspectRatio: string, resolution: string) {
  const [, x, y] = RATIO.exec(aspectRatio) ?? [];
  const ratio = Number(x) > 0 && Number(y) > 0 ? Number(x) / Number(y) : LANDSCAPE;
  const base = BASE_SIZES.get(resolution) ?? BASE_SIZES.get(DEFAULT_RESOLUTION)!;
  if (Math.abs(ratio - LANDSCAPE) <= SAME_RATIO) return base;
  if (Math.abs(ratio - 1 / LANDSCAPE) <= SAME_RATIO) {
    return { width: base.height, height: base.width };
  }
  // Rounded to an even number in one step. Rounding to a whole number first could lead to a
  // different even one.
  const toEven = (side: number) => Math.max(2, Math.round(side / 2) * 2);
  return ratio >= 1
    ? { width: base.width, height: toEven(base.width / ratio) }
    : { width: toEven(base.width * ratio), height: base.width };
}
