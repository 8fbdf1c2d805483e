/*
 * Lists which operations Pika offers for each of our models, with the path and the accepted input
 * fields of each. Small builder functions make the entries for model families whose versions share
 * the same fields, and `offer` joins prefix and operation name into the path. The choice of an
 * operation depends on which names exist in a model's entry, so adding or removing a name changes
 * how orders are routed. The tables are filled once, when the module loads.
 */
import { lookUp } from '../../../shared/fields.ts';

/** An operation of a model: its path, which is also the kind of its tasks, and its fields. */
interface PikaOperation {
  path: string;
  /**
   * The fields also affect routing: chooseOperation sends references to text-to-video if that
   * operation lists reference_image_urls and the model has no reference-to-video.
   */
  fields: readonly string[];
}
/**
 * The keys are operation names. A name that is absent gives undefined, which chooseOperation takes
 * as "this model can't do that".
 */
export type PikaModel = Readonly<Record<string, PikaOperation>>;

/**
 * Makes a model's operations. The path ends with the operation's name, unless `endings` has another
 * ending.
 */
const offer = (
  prefix: string,
  operations: Record<string, string[]>,
  endings: Record<string, string> = {},
): PikaModel =>
  Object.fromEntries(
    Object.entries(operations).map(([name, fields]) => [
      name,
      { path: `${prefix}/${endings[name] ?? name}`, fields },
    ]),
  );

/**
 * Both operations share the given fields, and only image-to-image gets the inputs that need a
 * source picture. For GPT Image 2 that adds image_urls and mask_image_url.
 */
const images = (prefix: string, fields: string[], furtherInputs: string[] = []) =>
  offer(prefix, {
    'text-to-image': fields,
    'image-to-image': [...fields, 'image_urls', ...furtherInputs],
  });

const SEEDREAM = ['prompt', 'num_images', 'seed', 'size'];
const GEMINI = ['prompt', 'num_images', 'aspect_ratio', 'output_format', 'resolution'];

/**
 * Keys must be in lower case, because the checks at the end of this module convert the id before
 * they look it up.
 */
export const PIKA_IMAGE_MODELS: Readonly<Record<string, PikaModel>> = {
  'pika-seedream-5-lite': images('bytedance/seedream-5.0-lite', SEEDREAM),
  'pika-seedream-5-pro': images('bytedance/seedream-5.0-pro', SEEDREAM),
  'pika-gemini-3-pro-image': images('google/gemini-3-pro-image', GEMINI),
  'pika-gemini-3-1-flash-image': images('google/gemini-3.1-flash-image', GEMINI),
  'pika-gemini-3-1-flash-lite-image': images('google/gemini-3.1-flash-lite-image', GEMINI),
  'pika-gpt-image-2': images(
    'openai/gpt-image-2',
    [...GEMINI, 'quality', 'background', 'size'],
    ['mask_image_url'],
  ),
  'pika-grok-imagine-image-quality': images('x-ai/grok-imagine-image-quality', [
    'prompt',
    'resolution',
    'aspect_ratio',
    'num_images',
  ]),
  'pika-muse-image': images('meta/muse-image-1.0', [
    'prompt',
    'num_images',
    'size',
    'output_format',
  ]),
};

/**
 * The version becomes part of the path: "1.0" gives alibaba/happyhorse-1.0/text-to-video. There is
 * a field for a first frame but none for a last one.
 */
function happyhorse(version: string) {
  const fields = ['prompt', 'resolution', 'ratio', 'duration', 'watermark', 'seed'];
  return offer(`alibaba/happyhorse-${version}`, {
    'text-to-video': fields,
    'image-to-video': [...fields, 'image_url'],
    'reference-to-video': [...fields, 'reference_image_urls'],
  });
}

/**
 * References go into image_urls, video_urls and audio_urls here, unlike the reference_ names of
 * other families. Only reference-to-video takes a clip, so for Seedance 2.5 chooseOperation turns
 * a wanted image-to-video into reference-to-video when the order has a clip.
 */
function seedance(slug: string) {
  const fields = [
    'prompt',
    'duration',
    'ratio',
    'generate_audio',
    'watermark',
    'output_format',
    'resolution',
  ];
  return offer(`bytedance/${slug}`, {
    'text-to-video': fields,
    'image-to-video': [...fields, 'image_url', 'end_image_url'],
    'reference-to-video': [...fields, 'image_urls', 'video_urls', 'audio_urls'],
  });
}

const VEO = [
  'prompt',
  'negative_prompt',
  'duration',
  'aspect_ratio',
  'person_generation',
  'generate_audio',
  'resolution',
];
/**
 * There is no reference-to-video here. Reference pictures go to text-to-video, which
 * chooseOperation recognises by the reference_image_urls field, so removing that field would make
 * it refuse such orders.
 */
const veo = (slug: string) =>
  offer(`google/${slug}`, {
    'text-to-video': [...VEO, 'reference_image_urls'],
    'video-extension': ['prompt', 'video_url', 'duration', 'generate_audio'],
  });

function wan3(slug: string) {
  const fields = ['prompt', 'resolution', 'ratio', 'duration', 'audio', 'seed', 'watermark'];
  const operations = {
    'text-to-video': fields,
    'image-to-video': [...fields, 'first_frame_url', 'last_frame_url'],
    'reference-to-video': [
      ...fields,
      'reference_image_urls',
      'reference_video_urls',
      'reference_audio_urls',
      'file_url',
      'web_url',
    ],
  };
  // The operation keeps the name reference-to-video, but its path ends in omni-video. The name
  // matters: a model with an operation named omni-video gets it for every order, which would cut
  // Wan off from its text and image operations.
  return offer(`alibaba/${slug}`, operations, { 'reference-to-video': 'omni-video' });
}

const FLUX = ['prompt', 'resolution', 'duration', 'aspect_ratio', 'generate_audio'];
const OMNI = ['prompt', 'aspect_ratio', 'resolution'];
/**
 * The aspect ratio is left out of the shared fields, because of the operations built from this
 * list only text-to-video adds it.
 */
const KLING = ['prompt', 'duration', 'resolution'];
/**
 * The ratio is missing here because image-to-video doesn't take one; the text and reference
 * operations add it themselves.
 */
const MINIMAX = ['prompt', 'duration', 'resolution', 'seed', 'aigc_watermark'];

/**
 * Three Kling ids share the prefix kling/kling-3.0 and differ only in their operations, so the id
 * decides whether an order becomes an ordinary video, a motion transfer or an omni-video. Flux
 * extends clips under a path that ends in video-to-video, yet the operation must be named
 * video-extension, since chooseOperation looks for that name when an order extends a clip.
 */
export const PIKA_VIDEO_MODELS: Readonly<Record<string, PikaModel>> = {
  'pika-wan-3': wan3('wan3.0-video'),
  'pika-wan-3-prime': wan3('wan3.0-video-prime'),
  'pika-flux-3-video': offer(
    'black-forest-labs/flux-3-video',
    {
      'text-to-video': FLUX,
      'image-to-video': [...FLUX, 'keyframes'],
      'video-extension': [...FLUX, 'start_video_url'],
    },
    { 'video-extension': 'video-to-video' },
  ),
  'pika-happyhorse-1-0': happyhorse('1.0'),
  'pika-happyhorse-1-1': happyhorse('1.1'),
  'pika-seedance-2': seedance('seedance-2.0'),
  'pika-seedance-2-fast': seedance('seedance-2.0-fast'),
  'pika-seedance-2-mini': seedance('seedance-2.0-mini'),
  'pika-seedance-2-5': seedance('seedance-2.5'),
  'pika-gemini-omni-flash': offer('google/gemini-omni-1.1-flash', {
    'text-to-video': OMNI,
    'image-to-video': [...OMNI, 'image_urls'],
    'reference-to-video': [...OMNI, 'image_urls'],
    'video-to-video': ['prompt', 'video_url'],
  }),
  'pika-veo-3-1-fast': veo('veo-3.1-fast'),
  'pika-veo-3-1': veo('veo-3.1'),
  'pika-veo-3-1-lite': offer('google/veo-3.1-lite', { 'image-to-video': [...VEO, 'image_url'] }),
  'pika-kling-3-turbo': offer('kling/kling-3.0-turbo', {
    'text-to-video': [...KLING, 'aspect_ratio'],
    'image-to-video': [...KLING, 'image_url'],
  }),
  'pika-kling-3-standard': offer('kling/kling-3.0', {
    'text-to-video': [...KLING, 'aspect_ratio', 'audio', 'multi_shot'],
    'image-to-video': [
      ...KLING,
      'image_url',
      'last_frame_url',
      'elements',
      'watermark',
      'audio',
      'multi_shot',
    ],
  }),
  'pika-kling-3-motion-control': offer('kling/kling-3.0', {
    'motion-control': [
      'image_url',
      'video_url',
      'prompt',
      'character_orientation',
      'resolution',
      'audio',
    ],
  }),
  'pika-kling-3-omni': offer('kling/kling-3.0', {
    'omni-video': [
      'contents',
      'duration',
      'resolution',
      'aspect_ratio',
      'audio',
      'multi_shot',
      'watermark',
    ],
  }),
  'pika-minimax-h3': offer('minimax/h3', {
    'text-to-video': [...MINIMAX, 'ratio'],
    'image-to-video': [...MINIMAX, 'first_frame_image', 'last_frame_image'],
    'reference-to-video': [...MINIMAX, 'ratio', 'image_urls', 'video_urls', 'audio_urls'],
  }),
  'pika-grok-imagine-video-1-5': offer('x-ai/grok-imagine-video-1.5', {
    'image-to-video': ['prompt', 'duration', 'image_url', 'aspect_ratio', 'resolution'],
  }),
};

/**
 * The id may come in any case: "Pika-Muse-Image" is found as "pika-muse-image".
 */
export const isPikaImageModel = (modelId: string) =>
  lookUp(PIKA_IMAGE_MODELS, modelId.toLowerCase()) !== undefined;
export const isPikaVideoModel = (modelId: string) =>
  lookUp(PIKA_VIDEO_MODELS, modelId.toLowerCase()) !== undefined;
