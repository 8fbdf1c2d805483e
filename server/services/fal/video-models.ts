/*
 * Turns the inputs of a video request into the endpoint and the input fields that the chosen Fal
 * model expects. FAL_VIDEO_MODELS pairs each model id with a rule and with the limits from the
 * catalog; a caller looks up the id and passes the inputs to its call. A rule picks the endpoint
 * from the media that are present, so the order of its checks decides which input wins.
 * Unsupported settings mostly fall back to a default, while combinations a rule refuses throw a
 * Failure before a request is built. Nothing is sent from here.
 */
import { clamp } from '../../../shared/clamp.ts';
import { Failure } from '../../../shared/failure.ts';
import { exceedsReferenceLimits, findVideoModel } from '../../../shared/providers.ts';
import { characterOrientationFor } from '../providers/character-orientation.ts';
import { accepted, type FalModelCall, lower } from './model-call.ts';

/**
 * The inputs of a video request. All media are web addresses, and the same video always has the
 * same address.
 */
export interface FalVideoInputs {
  /**
   * Seedance 2.5 refuses a prompt of spaces only; the other rules pass the text on unchecked.
   */
  prompt: string;
  /**
   * Several rules put this picture at the head of the reference pictures when both are given, so
   * it then counts as a reference.
   */
  firstFrame?: string;
  lastFrame?: string;
  /** The reference pictures, at most `maxReferenceImages` of the model. */
  referenceImages: string[];
  referenceVideos: string[];
  referenceAudios: string[];
  /** The video to edit, to extend or to take the motion from. */
  sourceVideo?: string;
  /**
   * The length of sourceVideo, from which motion control derives the character's orientation.
   */
  sourceSeconds?: number;
  aspectRatio?: string;
  resolution?: string;
  /**
   * May be text such as "8" or "auto". Most rules replace what isn't a positive number with their
   * own default, but Seedance 2.5 tells "auto" from an invalid value.
   */
  duration?: number | string;
  generateAudio: boolean;
}

/** What the catalog says of a model. */
interface Limits {
  /** Without "Auto" and "Adaptive", of which each model is told in its own way. */
  shapes: readonly string[];
  /** The shortest and the longest clip. */
  seconds: readonly [number, number];
}

/**
 * Builds the call without side effects and throws a Failure for inputs that the model can't
 * combine.
 */
type CallRule = (inputs: FalVideoInputs, limits: Limits) => FalModelCall;

interface FalVideoModel {
  maxReferenceImages: number;
  call(inputs: FalVideoInputs): FalModelCall;
}

/**
 * Text such as "8" becomes 8. "auto", undefined, zero and negative numbers give the other value,
 * which keeps NaN out of the later clamping.
 */
export function mapFalVideoDuration(duration: unknown, otherwise: number) {
  const seconds = Number(duration);
  return Number.isFinite(seconds) && seconds > 0 ? seconds : otherwise;
}

/**
 * The default is clamped as well, so it needn't suit each model. With limits of 5 and 10, "12"
 * gives 10, "auto" with a default of 8 gives 8, and 2 gives 5. Fractions survive, which is why
 * some callers round.
 */
function secondsWithin(
  { duration }: FalVideoInputs,
  { seconds: [least, most] }: Limits,
  otherwise: number,
) {
  return clamp(mapFalVideoDuration(duration, otherwise), least, most);
}

/**
 * The first frame leads, so callers that cut the list to a maximum drop the last references and
 * keep the frame.
 */
const frameThenReferences = ({ firstFrame, referenceImages }: FalVideoInputs) =>
  firstFrame ? [firstFrame, ...referenceImages] : referenceImages;

/**
 * Frames and sourceVideo don't count here. A rule that treats the source video as a reference has
 * to add it itself, as seedance25 does.
 */
const hasReferences = ({ referenceImages, referenceVideos, referenceAudios }: FalVideoInputs) =>
  referenceImages.length + referenceVideos.length + referenceAudios.length > 0;

/**
 * The pictures are passed separately because the rules count differently: some include the first
 * frame, and wan3 counts the references alone.
 */
const isTooMuch = (
  modelId: string,
  images: readonly string[],
  others: Pick<FalVideoInputs, 'referenceVideos' | 'referenceAudios'>,
) =>
  exceedsReferenceLimits(modelId, {
    images: images.length,
    videos: others.referenceVideos.length,
    audios: others.referenceAudios.length,
  });

/** The call for a clip that begins with the first frame, or without one for a clip from words alone. */
const fromFirstFrame = (
  prefix: string,
  settings: FalModelCall['input'],
  { firstFrame, lastFrame }: FalVideoInputs,
  firstName = 'image_url',
): FalModelCall =>
  firstFrame
    ? {
        endpoint: `${prefix}/image-to-video`,
        input: { ...settings, [firstName]: firstFrame, end_image_url: lastFrame },
      }
    : { endpoint: `${prefix}/text-to-video`, input: settings };

/**
 * An empty list becomes undefined, so the field carries no value instead of an empty array.
 */
const whenAny = (addresses: string[]) => (addresses.length ? addresses : undefined);

const wan3 =
  (prefix: string): CallRule =>
  (inputs, limits) => {
    const { prompt, lastFrame, aspectRatio, resolution, generateAudio } = inputs;
    const { referenceImages, referenceVideos, referenceAudios } = inputs;
    if (isTooMuch('fal-wan-3', referenceImages, inputs)) {
      throw new Failure('Fal Wan 3 accepts at most 10 images, 5 videos, and 5 audio references.');
    }
    // Only the last frame is refused beside references. A first frame is allowed and becomes the
    // first reference picture.
    if (lastFrame && hasReferences(inputs)) {
      throw new Failure('Fal Wan 3 cannot combine first/last frames with reference media.');
    }
    const settings = {
      prompt,
      resolution: accepted(lower(resolution), ['480p', '720p'], '1080p'),
      aspect_ratio: accepted(lower(aspectRatio), limits.shapes, 'adaptive'),
      duration: Math.round(secondsWithin(inputs, limits, 5)),
      audio: generateAudio,
      enable_prompt_expansion: true,
      enable_safety_checker: true,
    };
    // With a first frame and 10 reference pictures the joined list has 11 addresses, and the cut
    // to 10 leaves out the last reference.
    if (hasReferences(inputs)) {
      return {
        endpoint: `${prefix}/reference-to-video`,
        input: {
          ...settings,
          reference_image_urls: frameThenReferences(inputs).slice(0, 10),
          reference_video_urls: referenceVideos,
          reference_audio_urls: referenceAudios,
        },
      };
    }
    // This model calls the first frame start_image_url, unlike the default name of fromFirstFrame.
    return fromFirstFrame(prefix, settings, inputs, 'start_image_url');
  };

/**
 * Returns only the last part of the endpoint and the media fields; flux3 adds the prefix and the
 * settings. A video outranks frames, so a request with both extends the video and leaves the
 * frames out.
 */
function flux3Operation(inputs: FalVideoInputs): FalModelCall {
  const { firstFrame, lastFrame, sourceVideo, referenceVideos } = inputs;
  // Without a source video the first reference video is extended, and further ones aren't used.
  const source = sourceVideo || referenceVideos[0];
  if (source) return { endpoint: 'extend-video', input: { video_url: source } };
  if (firstFrame && lastFrame) {
    const frames = { start_image_url: firstFrame, end_image_url: lastFrame };
    return { endpoint: 'first-last-frame-to-video', input: frames };
  }
  return firstFrame
    ? { endpoint: 'image-to-video', input: { image_url: firstFrame } }
    : { endpoint: 'text-to-video', input: {} };
}

const flux3 =
  ({ isDraft }: { isDraft: boolean }): CallRule =>
  (inputs, limits) => {
    // A draft from a first frame alone ends up at "blackforestlabs/flux-3/image-to-video/draft".
    // Drafts send no resolution.
    const { endpoint, input } = flux3Operation(inputs);
    const { prompt, aspectRatio, resolution, generateAudio } = inputs;
    return {
      endpoint: `blackforestlabs/flux-3/${endpoint}${isDraft ? '/draft' : ''}`,
      input: {
        ...input,
        prompt,
        aspect_ratio: accepted(aspectRatio, limits.shapes, 'auto'),
        duration: Math.round(secondsWithin(inputs, limits, 5)),
        generate_audio: generateAudio,
        resolution: isDraft ? undefined : accepted(resolution, ['1080p'], '720p'),
      },
    };
  };

/** The request for the final video of a draft. It takes all settings from the draft. */
export const enhanceFalDraft = (draftId: string): FalModelCall => ({
  endpoint: 'blackforestlabs/flux-3/draft-enhance',
  input: { draft_cache_url: draftId },
});

const minimaxH3 =
  (variant: 'h3' | 'h3-max' | 'h3-max-turbo'): CallRule =>
  (inputs, limits) => {
    const { prompt, firstFrame, lastFrame, referenceVideos, referenceAudios } = inputs;
    const { aspectRatio, resolution } = inputs;
    // The first frame counts towards the picture limit here: a frame with 9 references makes 10
    // pictures, more than the 9 that the message names.
    const images = frameThenReferences(inputs);
    // All three variants are checked against the limits of the one catalog entry "fal-minimax-h3".
    if (isTooMuch('fal-minimax-h3', images, inputs)) {
      throw new Failure(
        'Fal MiniMax H3 accepts at most 9 images, 3 videos, 3 audio files, and 12 references total.',
      );
    }
    const prefix = `minimax/${variant}`;
    // The variants differ in their resolutions: "768P" is a choice for h3, which otherwise gets
    // "2K", but the default for both Max variants.
    const isMax = variant !== 'h3';
    const settings = {
      prompt,
      duration: Math.round(secondsWithin(inputs, limits, 5)),
      resolution: isMax
        ? accepted(resolution, ['480P'], '768P')
        : accepted(resolution, ['768P'], '2K'),
      prompt_expansion_mode: isMax ? 'balanced' : undefined,
    };
    // Kept apart from the settings because the image-to-video request below is sent without an
    // aspect ratio.
    const aspect_ratio = accepted(aspectRatio, limits.shapes, '16:9');

    if (hasReferences(inputs)) {
      if (variant === 'h3-max-turbo') {
        throw new Failure(
          'Fal MiniMax H3 Max Turbo supports text-to-video and first/last-frame image-to-video only. Turn Fast off to use connected references.',
        );
      }
      // The list of pictures includes the first frame, so audio with only a first frame passes
      // this check and goes to reference-to-video.
      if (!images.length && !referenceVideos.length) {
        throw new Failure('Fal MiniMax H3 audio references require an image or video reference.');
      }
      if (lastFrame) {
        throw new Failure(
          'Fal MiniMax H3 first/last frames cannot be combined with reference media.',
        );
      }
      return {
        endpoint: `${prefix}/reference-to-video`,
        input: {
          ...settings,
          aspect_ratio,
          reference_image_urls: images,
          reference_video_urls: referenceVideos,
          reference_audio_urls: referenceAudios,
        },
      };
    }
    // Reached only without references, so here the frame is the opening picture and not a
    // reference.
    if (firstFrame) {
      return {
        endpoint: `${prefix}/image-to-video`,
        input: { ...settings, image_url: firstFrame, end_image_url: lastFrame },
      };
    }
    return { endpoint: `${prefix}/text-to-video`, input: { ...settings, aspect_ratio } };
  };

/**
 * 6 and "6" both give "6s". A length that isn't offered, such as 5, gives "8s", and so does
 * "auto", which turns into "NaNs" and matches nothing.
 */
export const mapFalVeoDuration = (duration: unknown) =>
  accepted(`${Number(duration)}s`, ['4s', '6s'], '8s');

/**
 * Lowering the case first lets "4K" match "4k".
 */
export const mapFalVeoResolution = (resolution?: string) =>
  accepted(lower(resolution), ['4k', '1080p'], '720p');

/**
 * Takes no limits, since its lengths and shapes are fixed lists in the rule itself.
 */
const veo =
  (prefix: string): CallRule =>
  (inputs) => {
    const { prompt, firstFrame, lastFrame, referenceImages, generateAudio } = inputs;
    const settings = {
      prompt,
      aspect_ratio: accepted(inputs.aspectRatio, ['9:16'], '16:9'),
      duration: mapFalVeoDuration(inputs.duration),
      resolution: mapFalVeoResolution(inputs.resolution),
      generate_audio: generateAudio,
    };
    // Two frames outrank reference pictures, which are then left out. This check has to come
    // before the one for references, or the last frame would be lost.
    if (firstFrame && lastFrame) {
      return {
        endpoint: `${prefix}/first-last-frame-to-video`,
        input: { ...settings, first_frame_url: firstFrame, last_frame_url: lastFrame },
      };
    }
    // At most three pictures are sent, so beside a first frame only two references remain.
    if (referenceImages.length) {
      return {
        endpoint: `${prefix}/reference-to-video`,
        input: { ...settings, image_urls: frameThenReferences(inputs).slice(0, 3) },
      };
    }
    // The bare prefix is the endpoint for a clip from words alone; it has no "/text-to-video"
    // part.
    return firstFrame
      ? { endpoint: `${prefix}/image-to-video`, input: { ...settings, image_url: firstFrame } }
      : { endpoint: prefix, input: settings };
  };

const geminiOmni: CallRule = (inputs, limits) => {
  const { prompt, firstFrame, lastFrame, sourceVideo, referenceImages, referenceVideos } = inputs;
  const prefix = 'google/gemini-omni-flash/v1.1';
  const resolution = accepted(lower(inputs.resolution), ['360p', '1080p', '4k'], '720p');
  const hasImages = firstFrame || lastFrame || referenceImages.length;
  // An edit needs the source video as the sole medium. The same address may be repeated among the
  // reference videos, and an empty list passes too, because every() is true for it. A picture or a
  // different video leads to the calls below.
  if (sourceVideo && !hasImages && referenceVideos.every((video) => video === sourceVideo)) {
    // An edit is sent without duration and aspect ratio.
    return { endpoint: `${prefix}/edit`, input: { prompt, video_url: sourceVideo, resolution } };
  }
  const settings = {
    prompt,
    aspect_ratio: accepted(inputs.aspectRatio, ['9:16'], '16:9'),
    duration: secondsWithin(inputs, limits, 8),
    resolution,
  };
  if (referenceImages.length || referenceVideos.length) {
    const images = frameThenReferences(inputs);
    // The request has no field for audio, so none is counted against the limit.
    if (isTooMuch('fal-gemini-omni-video', images, { referenceVideos, referenceAudios: [] })) {
      throw new Failure(
        'Fal Gemini Omni 1.1 accepts at most 10 reference images and 3 reference videos.',
      );
    }
    return {
      endpoint: `${prefix}/reference-to-video`,
      input: {
        ...settings,
        image_urls: whenAny(images),
        reference_video_urls: whenAny(referenceVideos),
      },
    };
  }
  return fromFirstFrame(prefix, settings, inputs);
};

/**
 * The duration as fal expects it: whole seconds as text, or "auto"; undefined for an invalid
 * setting.
 */
function seedanceDuration(duration: FalVideoInputs['duration']) {
  // An unset duration becomes empty text and means "auto". "8" stays "8", while "4.5", "3" and
  // "soon" give undefined, which the caller turns into a Failure.
  const text = lower(String(duration ?? '')).trim();
  if (!text || text === 'auto') return 'auto';
  const seconds = Number(text);
  return Number.isInteger(seconds) && seconds >= 4 && seconds <= 30 ? String(seconds) : undefined;
}

const seedance25: CallRule = (inputs, limits) => {
  const { prompt, lastFrame, sourceVideo, referenceVideos, referenceAudios } = inputs;
  const { aspectRatio, generateAudio } = inputs;
  const prefix = 'bytedance/seedance-2.5';
  // Whether the source is edited or extended depends on its address also being among the reference
  // videos. This works only if equal videos have equal addresses.
  const isEdit = Boolean(sourceVideo && referenceVideos.includes(sourceVideo));
  // Without its task the clip would only be a reference for a new one.
  const task = sourceVideo && (isEdit ? 'editing' : 'extension');
  const images = frameThenReferences(inputs);
  // For an extension the source goes first, and the Set removes repeats: source A with references
  // B and B gives A, B. For an edit the source is in the list already. The limit below therefore
  // counts different videos only.
  const videos = [
    ...new Set(sourceVideo && !isEdit ? [sourceVideo, ...referenceVideos] : referenceVideos),
  ];
  // A source video to extend isn't seen by hasReferences, so the list of videos is checked as
  // well. Without that, a lone source would fall through to the calls for frames or words.
  const hasMedia = hasReferences(inputs) || videos.length > 0;
  if (isTooMuch('fal-seedance-2-5', images, { referenceVideos: videos, referenceAudios })) {
    throw new Failure(
      'Fal Seedance 2.5 accepts at most 30 images, 10 videos, 10 audio files, and 50 references total.',
    );
  }
  if (lastFrame && hasMedia) {
    throw new Failure(
      'Fal Seedance 2.5 first/last frames cannot be combined with reference media.',
    );
  }
  // Checked even for an edit, whose duration is replaced by "auto" later, so an invalid setting
  // fails there too.
  const duration = seedanceDuration(inputs.duration);
  if (!duration) {
    throw new Failure(
      'Fal Seedance 2.5 duration must be auto or a whole number from 4 to 30 seconds.',
    );
  }
  if (!prompt.trim()) throw new Failure('Fal Seedance 2.5 requires a prompt.');

  // An edit leaves its length to the model, and both tasks leave it the shape. An extension keeps
  // the requested duration.
  const settings = {
    prompt,
    resolution: accepted(lower(inputs.resolution), ['480p', '1080p'], '720p'),
    duration: isEdit ? 'auto' : duration,
    aspect_ratio: task ? 'auto' : accepted(lower(aspectRatio), limits.shapes, 'auto'),
    generate_audio: generateAudio,
  };
  if (hasMedia) {
    return {
      endpoint: `${prefix}/reference-to-video`,
      input: {
        ...settings,
        task,
        image_urls: whenAny(images),
        video_urls: whenAny(videos),
        audio_urls: whenAny(referenceAudios),
      },
    };
  }
  // Only requests without media arrive here, so a frame can be used as the real start of the clip.
  return fromFirstFrame(prefix, settings, inputs);
};

const seedance2 =
  (prefix: string): CallRule =>
  (inputs, limits) => {
    const { prompt, firstFrame, lastFrame, referenceImages, generateAudio } = inputs;
    const settings = {
      prompt,
      resolution: accepted(inputs.resolution, ['480p'], '720p'),
      duration: String(secondsWithin(inputs, limits, 5)),
      aspect_ratio: accepted(inputs.aspectRatio, limits.shapes, '16:9'),
      generate_audio: generateAudio,
    };
    // Two frames outrank the references. A single first frame joins them as the first picture,
    // which leaves room for eight references among the nine.
    if (referenceImages.length && !(firstFrame && lastFrame)) {
      return {
        endpoint: `${prefix}/reference-to-video`,
        input: { ...settings, image_urls: frameThenReferences(inputs).slice(0, 9) },
      };
    }
    return fromFirstFrame(prefix, settings, inputs);
  };

const happyHorse: CallRule = (inputs, limits) => {
  const { prompt, firstFrame, referenceImages } = inputs;
  const prefix = 'alibaba/happy-horse/v1.1';
  const settings = {
    prompt,
    aspect_ratio: accepted(inputs.aspectRatio, limits.shapes, '16:9'),
    resolution: accepted(inputs.resolution, ['720p'], '1080p'),
    duration: secondsWithin(inputs, limits, 5),
    enable_safety_checker: true,
  };
  // References outrank the plain first frame, which then becomes the first of at most nine
  // pictures.
  if (referenceImages.length) {
    return {
      endpoint: `${prefix}/reference-to-video`,
      input: { ...settings, image_urls: frameThenReferences(inputs).slice(0, 9) },
    };
  }
  return firstFrame
    ? { endpoint: `${prefix}/image-to-video`, input: { ...settings, image_url: firstFrame } }
    : { endpoint: `${prefix}/text-to-video`, input: settings };
};

/**
 * Both Kling rules that use this send the length as text, so 5 becomes "5".
 */
const klingDuration = (inputs: FalVideoInputs, limits: Limits) =>
  String(secondsWithin(inputs, limits, 5));

/**
 * Sends no aspect ratio, so that setting has no effect here.
 */
const kling3: CallRule = (inputs, limits) => {
  const prefix = 'fal-ai/kling-video/v3/standard';
  const settings = {
    prompt: inputs.prompt,
    duration: klingDuration(inputs, limits),
    generate_audio: inputs.generateAudio,
  };
  return fromFirstFrame(prefix, settings, inputs, 'start_image_url');
};

const kling3Turbo: CallRule = (inputs, limits) => {
  const { prompt, firstFrame, lastFrame } = inputs;
  const prefix = 'fal-ai/kling-video/v3/turbo/standard';
  const settings = { prompt, duration: klingDuration(inputs, limits) };
  // Comes before the check of the last frame, so a last frame is refused only beside a first one.
  if (!firstFrame) return { endpoint: `${prefix}/text-to-video`, input: settings };
  if (lastFrame) throw new Failure('Fal Kling 3 Turbo does not accept a last-frame input.');
  return { endpoint: `${prefix}/image-to-video`, input: { ...settings, image_url: firstFrame } };
};

/**
 * Both media are required: the picture gives the character and the video the motion. Duration,
 * aspect ratio and resolution aren't sent, so the limits aren't needed.
 */
const kling3MotionControl: CallRule = ({ prompt, firstFrame, sourceVideo, sourceSeconds }) => {
  if (!firstFrame || !sourceVideo) {
    throw new Failure(
      'Fal Kling 3 motion control requires a character image and motion-reference video.',
    );
  }
  return {
    endpoint: 'fal-ai/kling-video/v3/standard/motion-control',
    input: {
      prompt,
      image_url: firstFrame,
      video_url: sourceVideo,
      character_orientation: characterOrientationFor(sourceSeconds),
      keep_original_sound: true,
    },
  };
};

const grokImagineVideo: CallRule = (inputs, limits) => {
  const { prompt, firstFrame, resolution } = inputs;
  // The only endpoint used here starts from a picture, so there is no fallback to words alone.
  if (!firstFrame) throw new Failure('Fal Grok Imagine Video 1.5 requires an image input.');
  return {
    endpoint: 'xai/grok-imagine-video/v1.5/image-to-video',
    input: {
      prompt,
      image_url: firstFrame,
      duration: secondsWithin(inputs, limits, 6),
      resolution: accepted(resolution, ['480p', '1080p'], '720p'),
    },
  };
};

/**
 * Each id must also exist in the catalog of video models: limitsOf reads its entry while this
 * module loads, and a missing one would make the import fail.
 */
const CALLS: Record<string, CallRule> = {
  'fal-veo-3.1': veo('fal-ai/veo3.1'),
  'fal-veo-3.1-fast': veo('fal-ai/veo3.1/fast'),
  'fal-gemini-omni-video': geminiOmni,
  'fal-seedance-2': seedance2('bytedance/seedance-2.0'),
  'fal-seedance-2-fast': seedance2('bytedance/seedance-2.0/fast'),
  'fal-seedance-2-5': seedance25,
  'fal-happyhorse-1-1': happyHorse,
  'fal-kling-3.0': kling3,
  'fal-kling-3-turbo': kling3Turbo,
  'fal-kling-3-motion-control': kling3MotionControl,
  'fal-grok-imagine-video-1-5': grokImagineVideo,
  'fal-minimax-h3': minimaxH3('h3'),
  'fal-minimax-h3-max': minimaxH3('h3-max'),
  'fal-minimax-h3-max-turbo': minimaxH3('h3-max-turbo'),
  'fal-flux-3-video': flux3({ isDraft: false }),
  'fal-flux-3-video-draft': flux3({ isDraft: true }),
  'fal-wan-3': wan3('alibaba/wan-3.0'),
  'fal-wan-3-prime': wan3('alibaba/wan-3.0-prime'),
};

/**
 * Only ratios such as "16:9" contain a colon, which removes the named shapes. Durations of 4, 6
 * and 8 become the range 4 to 8, so a 5 passes the clamping although it isn't listed.
 */
function limitsOf(modelId: string): Limits {
  const { aspectRatios, durations } = findVideoModel(modelId)!;
  return {
    shapes: aspectRatios.filter((ratio) => ratio.includes(':')),
    seconds: [Math.min(...durations), Math.max(...durations)],
  };
}

/**
 * The limits are worked out once per model at load time and shared by its calls. Callers pass only
 * the inputs.
 */
export const FAL_VIDEO_MODELS: ReadonlyMap<string, FalVideoModel> = new Map(
  Object.entries(CALLS).map(([id, call]) => {
    const limits = limitsOf(id);
    const maxReferenceImages = id === 'fal-seedance-2-5' ? 31 : 14;
    return [id, { maxReferenceImages, call: (inputs) => call(inputs, limits) }];
  }),
);
