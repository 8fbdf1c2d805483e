import { Failure, messageOf } from '../../../shared/failure.ts';
import { LONGEST_REFERENCE_CLIP } from '../../../shared/models/video-choices.ts';
import { parseDataUrl } from '../../utils/data-url.ts';
import { isFFmpegAvailable, readRecording } from '../../utils/ffmpeg.ts';
import { installAdvice } from '../../utils/installed-programs.ts';
import { trimWithFFmpeg } from '../library/media-trim.ts';
import { changeClip } from './change-clip.ts';

/**
 * Cutting earlier than the limit, since the sound of a cut video ends a moment after its picture.
 */
const CUT_AT_SECONDS = 2.9;

/**
 * The first seconds of a video, since Google accepts no longer references. A damaged video that can't be
 * cut is returned whole. Throws if only FFmpeg is missing.
 */
export async function shortenReferenceVideo(dataUrl: string) {
  const { base64 } = parseDataUrl(dataUrl);
  try {
    const beginning = await changeClip(base64, async (whole, cut) => {
      const { duration } = await readRecording(whole);
      if (duration <= LONGEST_REFERENCE_CLIP) return false;
      await trimWithFFmpeg('video', whole, cut, 0, CUT_AT_SECONDS);
      return true;
    });
    return beginning ?? dataUrl;
  } catch (error) {
    if (!(await isFFmpegAvailable())) {
      if (lengthOfMp4(Buffer.from(base64, 'base64')) <= LONGEST_REFERENCE_CLIP) return dataUrl;
      throw new Failure(
        `Google takes reference clips of up to ${LONGEST_REFERENCE_CLIP} seconds. This one can't be cut, so nothing was ordered: FFmpeg is not installed. ${installAdvice('ffmpeg')}`,
        { statusCode: 400 },
      );
    }
    console.warn('[Gemini Omni] A reference video could not be cut:', messageOf(error));
    return dataUrl;
  }
}

/** The seconds that an MP4 or MOV tells in its header. Infinity if it tells none. */
function lengthOfMp4(bytes: Buffer) {
  const header = bytes.indexOf('mvhd\0');
  const [units, length] = [header + 16, header + 20];
  if (header < 0) return Number.POSITIVE_INFINITY;
  return bytes.readUInt32BE(length) / bytes.readUInt32BE(units) || Number.POSITIVE_INFINITY;
}
