import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import { parseDataUrl } from '../../utils/data-url.ts';
import { readRecording } from '../../utils/ffmpeg.ts';
import { trimWithFFmpeg } from '../library/media-trim.ts';

const LONGEST_SECONDS = 3;
/**
 * Cutting earlier than the limit, since the sound of a cut video ends a moment after its picture.
 */
const CUT_AT_SECONDS = 2.9;

/**
 * The first seconds of a video, since Google accepts no longer references. A video that can't be
 * cut is returned whole.
 */
export async function shortenReferenceVideo(dataUrl: string) {
  const { base64 } = parseDataUrl(dataUrl);
  const folder = await mkdtemp(join(tmpdir(), 'morlavex-reference-'));
  try {
    const [whole, beginning] = [join(folder, 'whole'), join(folder, 'beginning.mp4')];
    await writeFile(whole, base64, 'base64');
    const { duration } = await readRecording(whole);
    if (duration <= LONGEST_SECONDS) return dataUrl;
    await trimWithFFmpeg('video', whole, beginning, 0, CUT_AT_SECONDS);
    return `data:video/mp4;base64,${await readFile(beginning, 'base64')}`;
  } catch (error) {
    console.warn('[Gemini Omni] A reference video could not be cut:', messageOf(error));
    return dataUrl;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
