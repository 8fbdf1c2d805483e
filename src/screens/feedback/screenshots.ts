import { Failure } from '../../../shared/failure.ts';

const MB = 1024 * 1024;
const SMALL_ENOUGH = 3 * MB;
const QUALITY = 0.86;

type Box = [width: number, height: number];
const THUMBNAIL: Box = [512, 512];
const LYING: Box = [1280, 720];
const STANDING: Box = [720, 1280];

/**
 * Scales a picture down for sending: a screenshot stays readable, a node's picture becomes a thumbnail.
 */
export async function prepareFeedbackScreenshot(file: File, isThumbnail = false) {
  if (!isThumbnail && file.size <= SMALL_ENOUGH) return file;
  try {
    const picture = await createImageBitmap(file);
    const size = fitInto(picture, isThumbnail);
    if (!size) return file;
    const canvas = new OffscreenCanvas(size.width, size.height);
    canvas.getContext('2d')!.drawImage(picture, 0, 0, size.width, size.height);
    picture.close();
    const { name, type, lastModified } = file;
    const made = await canvas.convertToBlob({ type, quality: QUALITY });
    return new File([made], name, { type, lastModified });
  } catch (cause) {
    throw new Failure('Could not resize screenshot', { cause });
  }
}

/** The size that the picture is scaled to; undefined when it is small enough. */
export function fitInto({ width, height }: { width: number; height: number }, isThumbnail = false) {
  const [widest, highest] = isThumbnail ? THUMBNAIL : height > width ? STANDING : LYING;
  const scale = Math.min(widest / width, highest / height);
  if (scale >= 1) return undefined;
  return {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  };
}

const LARGEST = 15 * MB;
const LARGEST_TOGETHER = 22 * MB;

/** The reason why these files are too large to send; undefined when they are not. */
export function explainSizeLimit(
  prepared: readonly { size: number }[],
  held: readonly { size: number }[],
) {
  if (prepared.some(({ size }) => size > LARGEST)) {
    return 'Each screenshot must be 15 MB or smaller.';
  }
  const total = [...held, ...prepared].reduce((sum, { size }) => sum + size, 0);
  return total > LARGEST_TOGETHER ? 'Attachments must total 22 MB or less.' : undefined;
}
