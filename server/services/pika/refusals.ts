/*
 * Decides whether a built Pika request may be sent. Helper functions turn the request into rows of
 * condition, message and optional status, and `refusePikaOrder` throws for the first row that
 * applies. The rows are all computed before one is picked, so a condition must not throw when an
 * input is missing. The checks read both the final input and the sorted media, because a connected
 * medium may not have made it into the input.
 */
import { Failure } from '../../../shared/failure.ts';
import { type Fields, lookUp } from '../../../shared/fields.ts';
import { exceedsReferenceLimits, findVideoModel } from '../../../shared/providers.ts';
import type { PikaMedia } from './media.ts';

interface PikaRequest {
  id: string;
  operation: string;
  fields: readonly string[];
  input: Fields;
  media: PikaMedia;
}

/**
 * Without a status the refusal is a 400.
 */
type Reason = [applies: boolean, message: string, statusCode?: number];

/** Throws for an order that Pika would refuse, or for which it would ignore some of the inputs. */
export function refusePikaOrder(request: PikaRequest) {
  // The order decides which message the user sees. The model's own rows come first, and the
  // general complaint about unused inputs comes last, so that a more exact reason wins.
  const reasons = [
    ...(request.id === 'pika-seedance-2-5' ? seedance25Reasons(request) : []),
    ...inputReasons(request),
    ...referenceReasons(request),
    leftOut(request),
  ];
  // When no row applies, the empty fallback leaves `message` undefined and nothing is thrown.
  const [, message, statusCode = 400] = reasons.find(([applies]) => applies) ?? [];
  if (message) throw new Failure(message, { statusCode });
}

const PROMPTED = ['text-to-image', 'text-to-video', 'reference-to-video'];
const ON_A_CLIP = ['video-to-video', 'video-extension', 'motion-control'];

function inputReasons({ id, operation, fields, input, media }: PikaRequest): Reason[] {
  const { first, images, clip } = media;
  const name = `${id} ${operation}`;
  // Gives two rows below. The one that names the first frame must stay ahead of the general one,
  // which would otherwise hide it.
  const needsFrame = operation === 'image-to-video' && !first;
  const controlsMotion = operation === 'motion-control';
  // A prompt is demanded only where the operation has such a field; an operation without one
  // passes with no words.
  const needsWords = PROMPTED.includes(operation) && fields.includes('prompt') && !input.prompt;
  return [
    [
      id.startsWith('pika-seedream-') && !/^[234]K$/.test(`${input.size}`),
      `${id} size must be 2K, 3K, or 4K.`,
      500,
    ],
    [needsWords, `${name} requires a prompt.`],
    [needsFrame && fields.includes('first_frame_image'), `${name} requires a first-frame image.`],
    [needsFrame, `${name} requires an image.`],
    [operation === 'image-to-image' && images.length === 0, `${name} requires at least one image.`],
    [ON_A_CLIP.includes(operation) && !clip, `${name} requires a video.`],
    [controlsMotion && !first, `${name} requires a character image.`],
  ];
}

function seedance25Reasons({ operation, input, media }: PikaRequest): Reason[] {
  const { duration, ratio } = input;
  // The lookup has to find this id in the shared catalog, which also supplies the permitted ratios
  // and durations.
  const { aspectRatios, durations } = findVideoModel('pika-seedance-2-5')!;
  const { images, videos, audios, first, last } = media;
  // A first frame that is also the first image doesn't count as a separate frame. With first `a`
  // and images `a, b` this is false, so the row on mixing doesn't apply; a last frame always makes
  // it true.
  const hasFrames = Boolean(last || (first && first !== images[0]));
  const hasReferences = images.length + videos.length + audios.length > 0;
  return [
    [!input.prompt, 'Pika Seedance 2.5 requires a prompt.'],
    [
      duration !== 'auto' && !durations.includes(Number(duration)),
      'Pika Seedance 2.5 duration must be auto or a whole number from 4 to 30 seconds.',
    ],
    [
      ratio !== 'adaptive' && !aspectRatios.includes(`${ratio}`),
      'Pika Seedance 2.5 ratio is unsupported.',
    ],
    [
      operation !== 'text-to-video' && hasFrames && hasReferences,
      'Pika Seedance 2.5 first/last frames cannot be combined with reference media.',
    ],
  ];
}

const WAN_LIMITS = 'accepts at most 10 images, 5 videos, and 5 audio references.';
/**
 * Entries without a status get 500 in `referenceReasons`, so too many references give 400 for
 * Seedance 2.5 but 500 for Wan. Only the wording is kept here; `exceedsReferenceLimits` does the
 * counting, so a changed limit must be changed in both places.
 */
const LIMITS: Record<string, [message: string, statusCode?: number]> = {
  'pika-seedance-2-5': [
    'pika-seedance-2-5 accepts at most 30 images, 10 videos, 10 audio files, and 50 references total.',
    400,
  ],
  'pika-wan-3': [`pika-wan-3 ${WAN_LIMITS}`],
  'pika-wan-3-prime': [`pika-wan-3-prime ${WAN_LIMITS}`],
  'pika-gemini-omni-flash': ['Pika Gemini Omni 1.1 supports at most 6 reference images.'],
};
const TAKES_SOUND_ALONE = /wan-3|seedance-2-5/;

function referenceReasons({ id, operation, input, media }: PikaRequest): Reason[] {
  // For other operations the reference limits aren't checked here.
  if (!['reference-to-video', 'omni-video', 'text-to-video'].includes(operation)) return [];
  const { images, videos, audios } = media;
  const count = images.length + videos.length + audios.length;
  const isTooMuch = exceedsReferenceLimits(id, {
    images: images.length,
    videos: videos.length,
    audios: audios.length,
  });
  const [message, statusCode = 500] = lookUp(LIMITS, id) ?? [
    `${id} reference inputs exceed Pika limits.`,
  ];
  // Two audios and nothing else give 2 of 2, so sound is alone; one added image makes it 2 of 3.
  // Without audio it is false, even when the count is 0.
  const isSoundAlone = audios.length > 0 && audios.length === count;
  return [
    [
      operation === 'reference-to-video' && count === 0,
      `${id} reference-to-video requires reference media.`,
    ],
    [
      isSoundAlone && !TAKES_SOUND_ALONE.test(id),
      `${id} cannot use audio as its only reference.`,
      500,
    ],
    [isTooMuch, message, statusCode],
    [
      id.startsWith('pika-veo-3-1') && images.length > 0 && input.duration !== 8,
      'Pika Veo reference images require an 8 second duration.',
      500,
    ],
  ];
}

/**
 * Whether some of the connected inputs would not be sent. The user would then pay for something
 * else.
 */
function leftOut({ id, operation, input, media }: PikaRequest): Reason {
  const { first, last, images, clip, videos, audios } = media;
  // Compares the media strings themselves, so this must run while the input still holds them,
  // before uploading replaces them with addresses. If an operation takes just `image_url`, a
  // connected last frame is missing from this set and the order is refused.
  const sent = new Set(textsIn(input));
  const given = [first, last, ...images, clip, ...videos, ...audios].filter(Boolean);
  return [
    given.some((one) => !sent.has(one)),
    `${id} ${operation} cannot use all that was connected.`,
  ];
}

/**
 * Flattens nested objects and arrays to their plain values, so that media inside `keyframes` or
 * `contents` are found too.
 */
const textsIn = (value: unknown): unknown[] =>
  typeof value === 'object' && value ? Object.values(value).flatMap(textsIn) : [value];
