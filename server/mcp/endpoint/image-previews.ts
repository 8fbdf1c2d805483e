/*
 * Turns one to four image nodes into base64 JPEG blocks for a tool result. `readMcpImages` handles
 * them one after the other: `findSource` maps the URL to a library file and checks its size, then
 * `drawPreview` shrinks it. A single failure fails the whole call, without partial results.
 */
import { stat } from 'node:fs/promises';
import { Failure } from '../../../shared/failure.ts';
import { resolveCanvasImagePreviewSource } from '../../services/canvas-image-preview.ts';
import { openPicture } from '../../utils/pictures.ts';
import type { McpContent } from './tool-result.ts';

const RASTER_FORMATS = ['jpeg', 'png', 'webp', 'gif', 'avif', 'heif', 'tiff'];
const LARGEST_SOURCE = 64 * 1024 ** 2;
const MOST_PIXELS = 40_000_000;
const MAX_ENCODED_BYTES = 4 * 1024 ** 2;
const LONGEST_SIDE = 1536;

/** Reduced copies of pictures from the library, for agents to look at. */
export async function readMcpImages(
  images: readonly { imageUrl?: unknown }[],
  libraryDir: string,
): Promise<McpContent[]> {
  if (images.length < 1 || images.length > 4) throw new Failure('Read 1-4 image nodes at a time.');
  const blocks: McpContent[] = [];
  let total = 0;
  for (const { imageUrl } of images) {
    const data = await drawPreview(await findSource(imageUrl, libraryDir));
    // Counts base64 characters, a third more than the JPEG bytes: 3 MiB of JPEG already fills the
    // 4 MiB.
    total += data.length;
    if (total > MAX_ENCODED_BYTES) {
      throw new Failure('Image previews exceed 4 MB. Read fewer nodes at a time.');
    }
    blocks.push({ type: 'image', mimeType: 'image/jpeg', data });
  }
  return blocks;
}

async function findSource(imageUrl: unknown, libraryDir: string) {
  // `/library/a/b.png?v=2` yields `a/b.png`. Any other form, or a missing URL, leaves `path`
  // undefined and ends in the failure below.
  const [, path] = /^(?:\/|app:\/\/)library\/([^?#]*)/.exec(String(imageUrl ?? '')) ?? [];
  const source = path && (await resolveCanvasImagePreviewSource(libraryDir, path));
  if (!source) {
    throw new Failure(
      'An image is unavailable in the local library. Read getCanvas and choose an existing image node.',
    );
  }
  if ((await stat(source)).size > LARGEST_SOURCE) {
    throw new Failure('The source image exceeds the 64 MB preview limit.');
  }
  return source;
}

async function drawPreview(source: string) {
  try {
    const picture = await openPicture(source);
    const { format, width, height } = await picture.metadata();
    // 8000 × 5000 is exactly 40,000,000 and passes. The error thrown here becomes the `cause` of
    // the failure below.
    if (!RASTER_FORMATS.includes(format) || width * height > MOST_PIXELS) throw new Error(format);
    // A 3072 × 2048 picture becomes 1536 × 1024, and smaller ones keep their size. JPEG has no
    // transparency, hence the white background.
    const preview = await picture
      .autoOrient()
      .resize({
        width: LONGEST_SIDE,
        height: LONGEST_SIDE,
        fit: 'inside',
        withoutEnlargement: true,
      })
      .flatten({ background: 'white' })
      .jpeg({ quality: 82 })
      .toBuffer();
    return preview.toString('base64');
  } catch (cause) {
    throw new Failure('An image could not be decoded within the 40 megapixel preview limit.', {
      cause,
    });
  }
}
