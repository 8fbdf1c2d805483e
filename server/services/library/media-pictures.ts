import { join } from 'node:path';
import type { Metadata } from 'sharp';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { limitConcurrency } from '../../../shared/limit-concurrency.ts';
import type { MediaFormat } from '../../../shared/media-types.ts';
import { drawSvg } from '../../utils/drawing.ts';
import { runFFmpeg } from '../../utils/ffmpeg.ts';
import { readHeic } from '../../utils/heic.ts';
import { MAX_PIXELS, openPicture } from '../../utils/pictures.ts';

export const UNREADABLE_PICTURE =
  'This file holds no picture that can be read here. Save it as PNG or JPEG and try again.';

/** Only one picture at a time, since rotating the largest ones needs 1 GB of memory. */
const inSlot = limitConcurrency(1);

/**
 * Returns the picture's file if it can be used as it is, or else a copy that is upright, has
 * standard colours and doesn't contain the place where it was taken.
 */
export const makePictureUsable = (source: string, folder: string, format: MediaFormat) =>
  inSlot(async () => {
    const [extension = ''] = format.extensions;
    try {
      const picture = await open(source, folder, extension);
      const header = await picture.metadata();
      if (format.storedAs === extension && !needsCopy(header)) {
        // Decode the whole picture. Browsers show the readable part of a damaged one, but all
        // providers refuse it.
        await picture.resize(16).toBuffer();
        return { path: source, extension };
      }
      const becomes = format.storedAs === 'jpg' && header.hasAlpha ? 'png' : format.storedAs;
      const path = join(folder, `upright.${becomes}`);
      const upright = picture.autoOrient();
      if (becomes === 'jpg') {
        const isFine = header.chromaSubsampling === '4:4:4';
        upright.jpeg({ quality: 95, chromaSubsampling: isFine ? '4:4:4' : '4:2:0' });
      } else if (becomes === 'webp') upright.webp({ quality: 95 });
      // Writing the copy converts the colours to sRGB and leaves out the file's metadata.
      await upright.toFile(path);
      return { path, extension: becomes! };
    } catch (cause) {
      throw new Failure(describe(messageOf(cause)), { cause });
    }
  });

async function open(source: string, folder: string, extension: string) {
  if (extension === 'bmp') {
    const output = join(folder, 'bitmap.png');
    const firstFrame = ['-frames:v', '1', '-update', '1', output];
    await runFFmpeg({ input: source, output: firstFrame }, { label: 'FFmpeg' });
    return openPicture(output);
  }
  if (extension === 'heic') {
    const header = await (await openPicture(source)).metadata();
    return openPicture(header.compression === 'hevc' ? await readHeic(source, header) : source);
  }
  if (extension !== 'svg') return openPicture(source);
  const output = join(folder, 'drawing.png');
  await drawSvg(source, output);
  return openPicture(output);
}

function needsCopy({ pages = 1, orientation = 1, ...header }: Metadata) {
  const isAnimated = pages > 1;
  return !isAnimated && (orientation > 1 || hasOwnColours(header) || tellsPlace(header));
}

/**
 * Whether the picture has a colour profile other than sRGB. Providers ignore profiles, so its
 * colours would change.
 */
function hasOwnColours({ space, icc }: Pick<Metadata, 'space' | 'icc'>) {
  const isUsual = ['sRGB', Buffer.from('sRGB', 'utf16le').swap16()].some((name) =>
    icc?.includes(name),
  );
  return space === 'cmyk' || (icc !== undefined && !isUsual);
}

/**
 * Whether the metadata contain the place where the picture was taken. Cameras write it into EXIF;
 * photo editors copy it to XMP and IPTC.
 */
function tellsPlace({ exif, xmp, iptc }: Pick<Metadata, 'exif' | 'xmp' | 'iptc'>) {
  const pointers = ['8825000400000001', '2588040001000000'].map((hex) => Buffer.from(hex, 'hex'));
  return (
    pointers.some((pointer) => exif?.includes(pointer)) ||
    /GPSL|photoshop:City|:Location/.test(xmp?.toString('latin1') ?? '') ||
    Boolean(iptc?.includes(Buffer.from('1c025a', 'hex')))
  );
}

function describe(reason: string) {
  if (reason.includes('pixel limit')) {
    return `The picture is too large: more than ${MAX_PIXELS / 1_000_000} megapixels can't be used.`;
  }
  if (reason.includes('SIGKILL')) {
    return 'This drawing takes too long to draw. Save it as PNG and try again.';
  }
  return /unsupported|failed to start/i.test(reason)
    ? UNREADABLE_PICTURE
    : 'The picture is damaged or incomplete.';
}
