import { messageOf } from '../../../shared/failure.ts';
import { findVideoModel } from '../../../shared/providers.ts';
import { splitDataUrl } from '../../utils/data-url.ts';
import { measureVideo, runFFmpeg } from '../../utils/ffmpeg.ts';
import { changeClip } from './change-clip.ts';

/** The sizes of reference clips that Seedance 2 takes, in pixels: those of about 480p to 720p. */
const [SMALLEST, LARGEST] = [640 * 640, 834 * 1112];
const SEEDANCE_2 = /-seedance-2(?:-fast|-mini)?$/;

/**
 * A reference clip in a size that the model takes. One that already fits is returned unchanged, as are web
 * addresses and clips that can't be resized.
 */
export async function fitReferenceClip(modelId: string | undefined, clip: string) {
  const { payload } = splitDataUrl(clip) ?? {};
  if (!payload || !SEEDANCE_2.test(findVideoModel(modelId)?.id ?? '')) return clip;
  try {
    const fitting = await changeClip(payload, async (given, resized) => {
      const { width, height } = await measureVideo(given);
      const pixels = width * height;
      if (pixels >= SMALLEST && pixels <= LARGEST) return false;
      const [round, wanted] =
        pixels > LARGEST ? [Math.floor, LARGEST] : ([Math.ceil, SMALLEST] as const);
      const toEven = (side: number) => 2 * round((side * Math.sqrt(wanted / pixels)) / 2);
      const size = `scale=${toEven(width)}:${toEven(height)}`;
      const format = ['-c:v', 'libx264', '-crf', '18', '-pix_fmt', 'yuv420p', '-c:a', 'aac'];
      await runFFmpeg(
        { input: given, output: ['-vf', size, ...format, resized] },
        { label: 'FFmpeg' },
      );
      return true;
    });
    return fitting ?? clip;
  } catch (error) {
    console.warn('[Seedance] A reference video could not be resized:', messageOf(error));
    return clip;
  }
}
