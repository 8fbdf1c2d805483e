/*
 * Turns the media paths in an agent's request into data URLs, grouped by the role that each file
 * plays. Every path is resolved to a real file below the pinned folder before it is opened, and
 * all files draw on one shared allowance of 64 MB. The folder is confirmed before the first read
 * and again after the last. Any failure rejects the whole request, so a generation can't start
 * with a reference missing.
 */
import { realpath } from 'node:fs/promises';
import { basename, isAbsolute, relative, resolve } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import type { MediaKind } from '../../../shared/media-types.ts';
import { isInside } from '../../utils/file-inside.ts';
import type { GenerateMediaInput } from '../tool-inputs.ts';
import { openMedia } from './media-file.ts';
import { confirmDirectory, type PinnedDirectory } from './working-directory.ts';

const LARGEST_TOGETHER = 64 * 1024 ** 2;

interface ReferenceMedia {
  /**
   * One input image gives a plain string, two or more give an array, and none leaves the field
   * out.
   */
  imageBase64?: string | string[];
  lastFrameBase64?: string;
  referenceImages?: string[];
  referenceVideos?: string[];
  referenceAudios?: string[];
}

type Named = Pick<
  GenerateMediaInput,
  'inputImages' | 'lastFrame' | 'referenceImages' | 'referenceVideos' | 'referenceAudios'
>;

/** Reads the media files that a request refers to, all of which must be in the agent's folder. */
export async function readGenerationReferences(
  input: Named,
  pinned: PinnedDirectory,
): Promise<ReferenceMedia> {
  await confirmDirectory(pinned);
  // Shared by all the readAll calls below, which run one after another. Files of 40 MB and 30 MB
  // each pass the limit of openMedia, but the second brings this to -6 MB and is refused before
  // its content is read.
  let left = LARGEST_TOGETHER;
  async function readAll(paths: readonly string[] | undefined, kind: MediaKind) {
    const urls: string[] = [];
    for (const path of paths ?? []) {
      const media = await openMedia(await findInside(path, pinned), kind, LARGEST_TOGETHER);
      try {
        left -= media.size;
        if (left < 0) throw new Failure('Reference media exceeds the combined 64 MB limit.');
        const bytes = await media.handle.readFile();
        // The total was counted with the size from opening, so a file that grew or shrank since
        // then would make it wrong.
        if (bytes.length !== media.size) {
          throw new Failure('Reference media changed while it was being read.');
        }
        urls.push(`data:${media.mimeType};base64,${bytes.toString('base64')}`);
      } finally {
        // openMedia hands over an open handle, which must be closed here also when one of the
        // checks throws.
        await media.handle.close();
      }
    }
    return urls;
  }

  const images = await readAll(input.inputImages, 'image');
  const referenceImages = await readAll(input.referenceImages, 'image');
  const referenceVideos = await readAll(input.referenceVideos, 'video');
  const referenceAudios = await readAll(input.referenceAudios, 'audio');
  // Put in a list so that it passes the same checks and counts towards the same total. Without a
  // last frame the result is undefined.
  const [lastFrameBase64] = await readAll(input.lastFrame ? [input.lastFrame] : [], 'image');
  await confirmDirectory(pinned);
  return {
    ...(images.length > 0 && { imageBase64: images.length === 1 ? images[0] : images }),
    ...(referenceImages.length > 0 && { referenceImages }),
    ...(referenceVideos.length > 0 && { referenceVideos }),
    ...(referenceAudios.length > 0 && { referenceAudios }),
    ...(lastFrameBase64 && { lastFrameBase64 }),
  };
}

/**
 * Checks the path first as text, which refuses `../other.png` before the disk is asked, and then
 * with links followed, which catches a link that leads out of the folder. It returns the real path
 * because openMedia refuses links.
 */
async function findInside(path: string, { workingDirectory, realDirectory }: PinnedDirectory) {
  // The folder may be reached through a link (as temporary folders are on macOS), and paths may use
  // that name.
  const isByOwnName = isAbsolute(path) && isWithin(workingDirectory, path);
  // With /tmp/a as workingDirectory and /private/tmp/a as realDirectory, /tmp/a/x.png becomes
  // /private/tmp/a/x.png. Other absolute paths stay as they are, and relative ones are taken from
  // realDirectory.
  const file = isByOwnName
    ? resolve(realDirectory, relative(workingDirectory, path))
    : resolve(realDirectory, path);
  if (!isWithin(realDirectory, file)) {
    throw new Failure('Reference media must be inside workingDirectory.');
  }
  const real = await realpath(file).catch((cause) => {
    throw new Failure(`There is no file "${basename(file)}" in workingDirectory.`, { cause });
  });
  if (isWithin(realDirectory, real)) return real;
  throw new Failure('Reference media cannot escape workingDirectory through a symlink.');
}

/**
 * The folder itself has an empty relative path and is refused, since a file is wanted.
 */
const isWithin = (folder: string, path: string) =>
  isInside(folder, path) && relative(folder, path) !== '';
