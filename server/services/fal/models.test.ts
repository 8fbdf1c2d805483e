/*
 * Pins the exact requests that the fal models build from their inputs, by calling the model maps
 * directly, without uploads or a network. Two tables list cases of an id, some inputs and the
 * expected endpoint with its input, or the refusal; a shared check runs them over default inputs.
 * Constants hold the fields that a family usually sends, and cases spread them and override what
 * differs. A later test compares the maps' ids with the catalog and with the tables, so a model
 * added in one place alone fails.
 */
import { expect, test } from 'vitest';
import { IMAGE_MODELS, VIDEO_MODELS } from '../../../shared/providers.ts';
import { FAL_IMAGE_MODELS, type FalImageInputs } from './image-models.ts';
import { isFalImageModel, isFalVideoModel } from './index.ts';
import { enhanceFalDraft, FAL_VIDEO_MODELS, type FalVideoInputs } from './video-models.ts';

/** The endpoint and the input without the prompt; for a refused request only the error message. */
type Case<Inputs> = [
  id: string,
  inputs: Partial<Inputs>,
  endpointOrRefusal: string,
  input?: object,
];

/**
 * list('image', 3) gives image1, image2 and image3. The numbers show which entries survive when a
 * model cuts the list.
 */
const list = (name: string, count: number) =>
  Array.from({ length: count }, (_, index) => `${name}${index + 1}`);

/**
 * Spread first in a case, so that a later field wins: with a count of 4, `num_images: 4` replaces
 * the 1.
 */
const png = { num_images: 1, output_format: 'png' };
/**
 * The cases aim at the edges of the rules: "Auto", which becomes '1:1', 'auto' or no field at all
 * depending on the model and the pictures; ' 21:9 ' with spaces, which is trimmed; '8K', which
 * Nano Banana doesn't know and turns into '1K'; and Reve with no, one and three pictures, which
 * reaches three endpoints. Of Seedream's 12 pictures, image3 to image12 are expected.
 */
const imageCases: Case<FalImageInputs>[] = [
  [
    'fal-grok-imagine-image-quality',
    { aspectRatio: 'Auto', resolution: '2K', count: 2 },
    'xai/grok-imagine-image/quality/text-to-image',
    { num_images: 2, output_format: 'jpeg', resolution: '2k', aspect_ratio: '1:1' },
  ],
  [
    'fal-grok-imagine-image-quality',
    { aspectRatio: 'Auto', images: ['a'] },
    'xai/grok-imagine-image/quality/edit',
    {
      num_images: 1,
      output_format: 'jpeg',
      resolution: '1k',
      aspect_ratio: 'auto',
      image_urls: ['a'],
    },
  ],
  ['fal-muse-image', { aspectRatio: 'Auto' }, 'meta/muse-image/text-to-image', png],
  [
    'fal-muse-image',
    { aspectRatio: '9:21', images: ['a'] },
    'meta/muse-image/edit',
    { ...png, aspect_ratio: '9:21', image_urls: ['a'] },
  ],
  [
    'fal-reve-2.0',
    { aspectRatio: '17:9', count: 4 },
    'reve/2.0/text-to-image',
    { ...png, num_images: 4, aspect_ratio: '17:9' },
  ],
  [
    'fal-reve-2.1',
    { aspectRatio: 'Auto', images: ['a'] },
    'reve/2.1/edit',
    { ...png, aspect_ratio: 'auto', image_url: 'a' },
  ],
  [
    'fal-reve-2.1',
    { images: ['a', 'b', 'c'] },
    'reve/2.1/remix',
    { ...png, aspect_ratio: 'auto', image_urls: ['a', 'b', 'c'] },
  ],
  [
    'fal-gpt-image-2',
    { aspectRatio: 'Auto' },
    'openai/gpt-image-2',
    { ...png, quality: 'medium', image_size: 'square_hd' },
  ],
  [
    'fal-gpt-image-2',
    { aspectRatio: ' 21:9 ', images: ['a'] },
    'openai/gpt-image-2/edit',
    { ...png, quality: 'medium', image_size: 'landscape_16_9', image_urls: ['a'] },
  ],
  [
    'fal-gpt-image-1-5',
    { aspectRatio: '3:2' },
    'fal-ai/gpt-image-1.5',
    { ...png, quality: 'medium', image_size: '1536x1024' },
  ],
  [
    'fal-nano-banana-2',
    { resolution: '0.5k', aspectRatio: '8:1' },
    'fal-ai/nano-banana-2',
    { ...png, image_urls: [], aspect_ratio: '8:1', resolution: '0.5K' },
  ],
  [
    'fal-nano-banana-pro',
    { images: ['a'], resolution: '8K', aspectRatio: 'Auto' },
    'fal-ai/nano-banana-pro/edit',
    { ...png, image_urls: ['a'], aspect_ratio: 'auto', resolution: '1K' },
  ],
  [
    'fal-seedream-5-lite',
    { aspectRatio: '16:9' },
    'bytedance/seedream/v5/lite/text-to-image',
    { ...png, image_size: 'auto_2K', enable_safety_checker: true },
  ],
  [
    'fal-seedream-5-pro',
    { images: list('image', 12), resolution: '3k' },
    'bytedance/seedream/v5/pro/edit',
    {
      ...png,
      image_size: 'auto_3K',
      enable_safety_checker: true,
      image_urls: list('image', 12).slice(2),
    },
  ],
  ...(['TURBO', 'DEFAULT', 'QUALITY'] as const).map(
    (tier): Case<FalImageInputs> => [
      `fal-ideogram-4-${tier.toLowerCase()}`,
      { aspectRatio: '2:3' },
      'ideogram/v4',
      {
        ...png,
        image_size: 'portrait_4_3',
        enable_safety_checker: true,
        rendering_speed: tier === 'DEFAULT' ? 'BALANCED' : tier,
      },
    ],
  ),
  [
    'fal-ideogram-4-default',
    { images: ['a'] },
    'Fal Ideogram 4 image editing is not enabled in the curated surface.',
  ],
];

/**
 * What Wan 3 gets when the inputs say nothing. Durations are rounded and limited: 2.6 becomes 3
 * and 99 becomes 30.
 */
const wan = {
  resolution: '1080p',
  aspect_ratio: 'adaptive',
  duration: 5,
  audio: true,
  enable_prompt_expansion: true,
  enable_safety_checker: true,
};
/**
 * Has no resolution, because the draft endpoint gets none even when 720p is asked for; the other
 * Flux cases add theirs.
 */
const flux = { aspect_ratio: 'auto', duration: 5, generate_audio: true };
/**
 * Veo takes the duration as text with its unit, so 4 becomes '4s'. The unsupported shape '1:1'
 * falls back to '16:9'.
 */
const veo = { aspect_ratio: '16:9', duration: '8s', resolution: '720p', generate_audio: true };
/**
 * Here the duration stays a number, and 3.5 passes unrounded. The edit case doesn't use these
 * fields, since that endpoint gets just the video, the prompt and the resolution.
 */
const omni = { aspect_ratio: '16:9', duration: 8, resolution: '720p' };
/**
 * Durations are text: 30 becomes '30' and "Auto" becomes 'auto'. When a clip is edited, the
 * expected duration stays 'auto' although 10 was asked for; an extension gets '10'.
 */
const seedance25 = {
  aspect_ratio: 'auto',
  duration: 'auto',
  resolution: '720p',
  generate_audio: true,
};
const seedance2 = { aspect_ratio: '16:9', duration: '5', resolution: '720p', generate_audio: true };
/**
 * The duration is a number here. A last frame has no field in this request: the case that gives
 * both frames expects `image_url` alone.
 */
const horse = {
  aspect_ratio: '16:9',
  resolution: '1080p',
  duration: 5,
  enable_safety_checker: true,
};
/**
 * Partial inputs, to be spread into cases. `last` alone lets a case show that even a single end
 * frame can't be joined with reference media.
 */
const [first, last] = [{ firstFrame: 'first' }, { lastFrame: 'last' }];
const frames = { ...first, ...last };

/**
 * A first frame given along with references counts as the first reference picture. Wan 3 then cuts
 * the list: the frame and ten pictures become the frame and image1 to image9, while eleven
 * pictures without a frame are refused. MiniMax H3 refuses instead, since the frame and nine
 * pictures make ten, over its limit of nine. Seedance 2.5 edits a source clip that is also among
 * the references and extends one that isn't. Motion control orients by the picture when the clip's
 * length is unknown, by the video at 10.4 seconds, and refuses 31.
 */
const videoCases: Case<FalVideoInputs>[] = [
  [
    'fal-wan-3',
    { ...first, referenceImages: list('image', 10), aspectRatio: 'Adaptive', duration: 2.6 },
    'alibaba/wan-3.0/reference-to-video',
    {
      ...wan,
      duration: 3,
      reference_video_urls: [],
      reference_audio_urls: [],
      reference_image_urls: ['first', ...list('image', 9)],
    },
  ],
  [
    'fal-wan-3',
    { referenceImages: list('image', 11) },
    'Fal Wan 3 accepts at most 10 images, 5 videos, and 5 audio references.',
  ],
  [
    'fal-wan-3',
    { ...frames, referenceAudios: ['a'] },
    'Fal Wan 3 cannot combine first/last frames with reference media.',
  ],
  [
    'fal-wan-3-prime',
    { ...frames, generateAudio: false },
    'alibaba/wan-3.0-prime/image-to-video',
    { ...wan, audio: false, start_image_url: 'first', end_image_url: 'last' },
  ],
  ['fal-wan-3', { duration: 99 }, 'alibaba/wan-3.0/text-to-video', { ...wan, duration: 30 }],
  [
    'fal-flux-3-video',
    { ...first, referenceVideos: ['clip'], aspectRatio: 'Auto' },
    'blackforestlabs/flux-3/extend-video',
    { ...flux, resolution: '720p', video_url: 'clip' },
  ],
  [
    'fal-flux-3-video',
    { ...frames, resolution: '1080p' },
    'blackforestlabs/flux-3/first-last-frame-to-video',
    { ...flux, resolution: '1080p', start_image_url: 'first', end_image_url: 'last' },
  ],
  [
    'fal-flux-3-video-draft',
    { ...first, resolution: '720p' },
    'blackforestlabs/flux-3/image-to-video/draft',
    { ...flux, image_url: 'first' },
  ],
  [
    'fal-minimax-h3',
    { ...first, aspectRatio: '21:9' },
    'minimax/h3/image-to-video',
    { duration: 5, resolution: '2K', image_url: 'first' },
  ],
  [
    'fal-minimax-h3-max',
    { ...first, referenceVideos: ['clip'], resolution: '480P', duration: 6.4 },
    'minimax/h3-max/reference-to-video',
    {
      duration: 6,
      resolution: '480P',
      prompt_expansion_mode: 'balanced',
      aspect_ratio: '16:9',
      reference_image_urls: ['first'],
      reference_video_urls: ['clip'],
      reference_audio_urls: [],
    },
  ],
  [
    'fal-minimax-h3-max-turbo',
    {},
    'minimax/h3-max-turbo/text-to-video',
    { duration: 5, resolution: '768P', prompt_expansion_mode: 'balanced', aspect_ratio: '16:9' },
  ],
  [
    'fal-minimax-h3-max-turbo',
    { referenceAudios: ['a'] },
    'Fal MiniMax H3 Max Turbo supports text-to-video and first/last-frame image-to-video only. Turn Fast off to use connected references.',
  ],
  [
    'fal-minimax-h3',
    { referenceAudios: ['a'] },
    'Fal MiniMax H3 audio references require an image or video reference.',
  ],
  [
    'fal-minimax-h3',
    { ...last, referenceImages: ['a'] },
    'Fal MiniMax H3 first/last frames cannot be combined with reference media.',
  ],
  [
    'fal-minimax-h3',
    { ...first, referenceImages: list('image', 9) },
    'Fal MiniMax H3 accepts at most 9 images, 3 videos, 3 audio files, and 12 references total.',
  ],
  [
    'fal-veo-3.1',
    { ...frames, referenceImages: ['a', 'b'], duration: 5, resolution: '4K' },
    'fal-ai/veo3.1/first-last-frame-to-video',
    { ...veo, resolution: '4k', first_frame_url: 'first', last_frame_url: 'last' },
  ],
  [
    'fal-veo-3.1-fast',
    { ...first, referenceImages: ['a', 'b', 'c'], duration: 4 },
    'fal-ai/veo3.1/fast/reference-to-video',
    { ...veo, duration: '4s', image_urls: ['first', 'a', 'b'] },
  ],
  ['fal-veo-3.1', { aspectRatio: '1:1' }, 'fal-ai/veo3.1', veo],
  [
    'fal-gemini-omni-video',
    { sourceVideo: 'clip', referenceVideos: ['clip'], resolution: '4K' },
    'google/gemini-omni-flash/v1.1/edit',
    { video_url: 'clip', resolution: '4k' },
  ],
  [
    'fal-gemini-omni-video',
    { sourceVideo: 'clip', ...first, duration: 3.5 },
    'google/gemini-omni-flash/v1.1/image-to-video',
    { ...omni, duration: 3.5, image_url: 'first' },
  ],
  [
    'fal-gemini-omni-video',
    { sourceVideo: 'clip', referenceVideos: ['other'] },
    'google/gemini-omni-flash/v1.1/reference-to-video',
    { ...omni, reference_video_urls: ['other'] },
  ],
  [
    'fal-gemini-omni-video',
    { ...first, referenceImages: list('image', 10) },
    'Fal Gemini Omni 1.1 accepts at most 10 reference images and 3 reference videos.',
  ],
  ['fal-seedance-2-5', { duration: 'Auto' }, 'bytedance/seedance-2.5/text-to-video', seedance25],
  [
    'fal-seedance-2-5',
    { ...frames, duration: 30, aspectRatio: 'Adaptive' },
    'bytedance/seedance-2.5/image-to-video',
    { ...seedance25, duration: '30', image_url: 'first', end_image_url: 'last' },
  ],
  [
    'fal-seedance-2-5',
    { sourceVideo: 'clip', referenceVideos: ['other', 'other'], duration: 10 },
    'bytedance/seedance-2.5/reference-to-video',
    { ...seedance25, duration: '10', task: 'extension', video_urls: ['clip', 'other'] },
  ],
  [
    'fal-seedance-2-5',
    { sourceVideo: 'clip', referenceVideos: ['other', 'clip'], duration: 10 },
    'bytedance/seedance-2.5/reference-to-video',
    { ...seedance25, task: 'editing', video_urls: ['other', 'clip'] },
  ],
  [
    'fal-seedance-2-5',
    { duration: 4.5 },
    'Fal Seedance 2.5 duration must be auto or a whole number from 4 to 30 seconds.',
  ],
  ['fal-seedance-2-5', { prompt: '' }, 'Fal Seedance 2.5 requires a prompt.'],
  [
    'fal-seedance-2-5',
    { ...last, sourceVideo: 'clip' },
    'Fal Seedance 2.5 first/last frames cannot be combined with reference media.',
  ],
  [
    'fal-seedance-2-5',
    { referenceImages: list('image', 31) },
    'Fal Seedance 2.5 accepts at most 30 images, 10 videos, 10 audio files, and 50 references total.',
  ],
  [
    'fal-seedance-2',
    { ...frames, referenceImages: ['a'], duration: 7 },
    'bytedance/seedance-2.0/image-to-video',
    { ...seedance2, duration: '7', image_url: 'first', end_image_url: 'last' },
  ],
  [
    'fal-seedance-2-fast',
    { ...first, referenceImages: list('image', 9) },
    'bytedance/seedance-2.0/fast/reference-to-video',
    { ...seedance2, image_urls: ['first', ...list('image', 8)] },
  ],
  [
    'fal-happyhorse-1-1',
    { ...frames, aspectRatio: '9:21' },
    'alibaba/happy-horse/v1.1/image-to-video',
    { ...horse, aspect_ratio: '9:21', image_url: 'first' },
  ],
  [
    'fal-kling-3.0',
    { ...frames, duration: 1 },
    'fal-ai/kling-video/v3/standard/image-to-video',
    { duration: '3', generate_audio: true, start_image_url: 'first', end_image_url: 'last' },
  ],
  [
    'fal-kling-3-turbo',
    {},
    'fal-ai/kling-video/v3/turbo/standard/text-to-video',
    { duration: '5' },
  ],
  ['fal-kling-3-turbo', frames, 'Fal Kling 3 Turbo does not accept a last-frame input.'],
  [
    'fal-kling-3-motion-control',
    { ...first, sourceVideo: 'clip' },
    'fal-ai/kling-video/v3/standard/motion-control',
    {
      image_url: 'first',
      video_url: 'clip',
      character_orientation: 'image',
      keep_original_sound: true,
    },
  ],
  [
    'fal-kling-3-motion-control',
    { ...first, sourceVideo: 'clip', sourceSeconds: 10.4 },
    'fal-ai/kling-video/v3/standard/motion-control',
    {
      image_url: 'first',
      video_url: 'clip',
      character_orientation: 'video',
      keep_original_sound: true,
    },
  ],
  [
    'fal-kling-3-motion-control',
    { ...first, sourceVideo: 'clip', sourceSeconds: 31 },
    'Motion control takes clips of up to 30 seconds, and this one has 31. Trim it first.',
  ],
  [
    'fal-kling-3-motion-control',
    first,
    'Fal Kling 3 motion control requires a character image and motion-reference video.',
  ],
  [
    'fal-grok-imagine-video-1-5',
    { ...first, resolution: '480p' },
    'xai/grok-imagine-video/v1.5/image-to-video',
    { image_url: 'first', duration: 6, resolution: '480p' },
  ],
  ['fal-grok-imagine-video-1-5', {}, 'Fal Grok Imagine Video 1.5 requires an image input.'],
];

/**
 * Without `input`, the third field of the case is a refusal, and `toThrow` accepts an error whose
 * message contains it. The call comes as a function, so that its error is thrown inside the
 * expectation. With `input`, the comparison is exact: an extra field that survives the conversion
 * to JSON fails the case just as a missing one does. The prompt is added here, since the
 * successful cases share it.
 */
function check(call: () => object, endpoint: string, input?: object) {
  if (!input) return expect(call).toThrow(endpoint);
  // Converted to JSON as for sending, which removes undefined fields.
  expect(JSON.parse(JSON.stringify(call()))).toEqual({
    endpoint,
    input: { prompt: 'A fox', ...input },
  });
}

test.each(imageCases)('%s with %o', (id, inputs, endpoint, input) => {
  // The case's inputs come last and override the defaults. The empty list is needed because the
  // rules read `images.length`.
  const all: FalImageInputs = { prompt: 'A fox', images: [], count: 1, ...inputs };
  // An unknown id makes `get` return undefined, and the case then fails, also where a refusal is
  // expected, as the message differs.
  check(() => FAL_IMAGE_MODELS.get(id)!.call(all), endpoint, input);
});

test.each(videoCases)('%s with %o', (id, inputs, endpoint, input) => {
  const media = { referenceImages: [], referenceVideos: [], referenceAudios: [] };
  // Sound is on by default, as in generateFalVideo; the Wan 3 Prime case switches it off to see
  // `audio: false`.
  const all: FalVideoInputs = { prompt: 'A fox', generateAudio: true, ...media, ...inputs };
  check(() => FAL_VIDEO_MODELS.get(id)!.call(all), endpoint, input);
});

test('a draft is enhanced from its reference alone', () => {
  // Called directly and not through `check`, which would expect a prompt that this input must not
  // have.
  expect(enhanceFalDraft('draft')).toEqual({
    endpoint: 'blackforestlabs/flux-3/draft-enhance',
    input: { draft_cache_url: 'draft' },
  });
});

test('the models are those that the application offers, and each is tested above', () => {
  // An alias counts as an id of its own, so it needs its own entry in the maps and its own case.
  const offered = (models: { id: string; provider: string; aliases?: string[] }[]) =>
    models
      .filter(({ provider }) => provider === 'fal')
      .flatMap(({ id, aliases = [] }) => [id, ...aliases]);
  // Some models have several cases, so the ids are made unique, and they are sorted so that the
  // order of the tables doesn't matter.
  const tested = (cases: readonly (readonly [string, ...unknown[]])[]) =>
    [...new Set(cases.map(([id]) => id))].sort();
  // This model is not listed in the application, but older requests may use it.
  const images = [...offered(IMAGE_MODELS), 'fal-gpt-image-1-5'].sort();
  const videos = offered(VIDEO_MODELS).sort();
  // Equality catches both directions: a model offered without a rule, and a rule for a model that
  // is not offered.
  expect([...FAL_IMAGE_MODELS.keys()].sort()).toEqual(images);
  expect([...FAL_VIDEO_MODELS.keys()].sort()).toEqual(videos);
  expect([tested(imageCases), tested(videoCases)]).toEqual([images, videos]);
});

test('ids are known in any case, and only whole', () => {
  expect(isFalVideoModel(' FAL-VEO-3.1 ')).toBe(true);
  // A shortened id must not match, nor 'constructor', a name that a plain object would inherit and
  // so appear to know; a Set doesn't.
  expect(['fal-veo-3', 'constructor', ''].filter(isFalVideoModel)).toEqual([]);
  expect([isFalImageModel('fal-gpt-image-1-5'), isFalImageModel('fal-veo-3.1')]).toEqual([
    true,
    false,
  ]);
});
