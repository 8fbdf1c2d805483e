import { Failure } from '../../../shared/failure.ts';

const LONGEST_LIKE_PICTURE = 10;
const LONGEST = 30;
const FRAME = 0.05;

/**
 * Whether Kling lets the character face as in its picture or as in the clip whose motion it takes. Only
 * the latter is possible for longer clips. Throws before anything is paid if the clip is too long.
 */
export function characterOrientationFor(seconds = 0) {
  // A recording is often a frame longer than it was cut.
  const length = Math.ceil(seconds - FRAME);
  if (length > LONGEST) {
    throw new Failure(
      `Motion control takes clips of up to ${LONGEST} seconds, and this one has ${length}. Trim it first.`,
      { statusCode: 400 },
    );
  }
  return length > LONGEST_LIKE_PICTURE ? 'video' : 'image';
}
