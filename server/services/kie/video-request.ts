/*
 * Turns a video request into the task that Kie is asked to run. The model ID in lower case picks a
 * writer from one table, and the request is read into common, normalized values. From these the
 * writer builds the model name and the fields, in many cases after refusing combinations that the
 * model doesn't take. Nothing is sent from here, and media stay in the fields as they were given.
 */
import { clamp } from '../../../shared/clamp.ts';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, lookUp, lowerCaseOf, textOf } from '../../../shared/fields.ts';
import { findOptionIgnoringCase, nearestNumber } from '../../../shared/options.ts';
import { findVideoModel } from '../../../shared/providers.ts';
import { characterOrientationFor } from '../providers/character-orientation.ts';
import type { Order, VideoAdapterRequest, VideoMode } from '../providers/provider-adapter.ts';
import { sortReferences } from '../providers/references.ts';
import type { KieTaskOrder } from './order.ts';

export type VideoOrder = Order<VideoAdapterRequest>;

/**
 * What the writers see of a request. Defaults and catalog limits are already applied, but rules of
 * a single model, such as how many pictures it takes, are left to its writer.
 */
interface Given {
  id: string;
  first?: string;
  last?: string;
  images: string[];
  videos: string[];
  audios: string[];
  /** The clip to edit, to extend or to take the motion from. */
  source?: string;
  sourceSeconds?: number;
  /** What to do with that clip, where the model has to be told. */
  sourceTask?: 'edit' | 'extend';
  hasFrames: boolean;
  hasReferences: boolean;
  /**
   * The first frame and the reference pictures together, for models that don't distinguish them.
   */
  pictures: string[];
  seconds: number;
  /** Whether a length was asked for. */
  hasLength: boolean;
  hasSound: boolean;
  webSearch: boolean;
  /**
   * The requested aspect ratio if the catalog lists it; otherwise the value for "Auto", or the one
   * for unlisted ratios.
   */
  ratio(auto: string, other?: string): string;
  resolution(otherwise: string): string;
}

/**
 * Besides model and fields, a writer may return other parts of the order, such as a label, which
 * then replace the defaults.
 */
type Write = (given: Given) => { model: string; fields: Fields } & Partial<KieTaskOrder>;

const DEFAULT_SECONDS = 5;
/**
 * Modes that aren't listed give `undefined`, and the clip is then sent without a task.
 */
const SOURCE_TASKS: { [Mode in VideoMode]?: 'edit' | 'extend' } = {
  'video-edit': 'edit',
  extend: 'extend',
};
/** The length for "as long as the source asks for". */
const OWN_LENGTH = -1;

/**
 * The task for a video request. Throws for requests that Kie would refuse, before they cost
 * anything.
 */
export function toKieVideoTask(request: VideoOrder): KieTaskOrder {
  const id = lowerCaseOf(request.modelId);
  const write = lookUp(MODELS, id);
  if (!write) throw new Failure(`Unsupported Kie marketplace video model: ${request.modelId}`);
  // `read` runs before the writer, so the writer's refusals judge normalized values, not the raw
  // request.
  const { fields, ...task } = write(read(id, request));
  const prompt = request.prompt ?? '';
  // With `||`, an empty address also falls through to the environment, and an empty setting there
  // to `undefined`.
  const callBackUrl = request.callBackUrl || process.env.KIE_CALLBACK_URL || undefined;
  // The order of the spreads matters: the writer's label replaces the default one, and a field
  // named `prompt` from a writer would replace the request's.
  return { label: `Kie ${task.model}`, callBackUrl, ...task, fields: { prompt, ...fields } };
}

/**
 * Asks the same table as `toKieVideoTask`, so a model that passes here isn't refused there as
 * unsupported.
 */
export const isKieVideoModel = (modelId: string) =>
  lookUp(MODELS, lowerCaseOf(modelId)) !== undefined;

function read(id: string, request: VideoOrder): Given {
  const { imageBase64: first, lastFrameBase64: last, motionReferenceUrl: source } = request;
  const { images, videos, audios } = sortReferences(request);
  // Each key of `MODELS` must also be in the catalog. For a missing one the destructuring would
  // throw a `TypeError` instead of a readable failure.
  const { aspectRatios, resolutions, durations } = findVideoModel(id)!;
  // A request without a ratio counts as automatic only for models that list "Adaptive". For the
  // others it becomes 16:9, which is then looked up like a requested ratio.
  const usual = aspectRatios.includes('Adaptive') ? 'Adaptive' : '16:9';
  const wanted = textOf(request.aspectRatio) || usual;
  const isAuto = /^(?:auto|adaptive)$/i.test(wanted);
  // Sound is on unless it is switched off explicitly, while web search is off unless it is
  // switched on. A missing or zero duration starts from 5 seconds before it is matched with the
  // catalog's lengths. `pictures` puts the first frame ahead of the references, so a later `slice`
  // keeps it.
  return {
    id,
    first,
    last,
    images,
    videos,
    audios,
    source,
    sourceSeconds: request.sourceMeasures?.seconds,
    sourceTask: source ? SOURCE_TASKS[request.videoMode ?? 'standard'] : undefined,
    hasFrames: Boolean(first || last),
    hasReferences: images.length + videos.length + audios.length > 0,
    pictures: [...(first ? [first] : []), ...images],
    seconds: nearestNumber(request.duration || DEFAULT_SECONDS, durations) ?? DEFAULT_SECONDS,
    hasLength: request.duration !== undefined,
    hasSound: request.generateAudio !== false,
    webSearch: request.webSearch === true,
    // The writer names the words its model understands. With `ratio('adaptive')`, "Auto" gives
    // `adaptive`, a listed 9:16 stays 9:16, and an unlisted ratio becomes 16:9.
    ratio: (auto, other = '16:9') =>
      isAuto ? auto : (findOptionIgnoringCase(wanted, aspectRatios) ?? other),
    // No match in the catalog and "Auto" both give the writer's default. Others are lowered, so a
    // catalog entry `1080P` gives `1080p`.
    resolution: (otherwise) => {
      const chosen = findOptionIgnoringCase(request.resolution, resolutions) ?? 'Auto';
      return chosen === 'Auto' ? otherwise : chosen.toLowerCase();
    },
  };
}

/** Throws the message of the first reason that applies. */
function refuse(...reasons: [applies: boolean, sentence: string][]) {
  // All conditions are computed before the call, so a later one can't rely on an earlier one
  // having thrown. The order only decides which message is seen.
  const [, sentence] = reasons.find(([applies]) => applies) ?? [];
  if (sentence) throw new Failure(sentence);
}

/**
 * An `undefined` field disappears when the fields are written as JSON, whereas an empty list would
 * be sent.
 */
const filled = (list: string[]) => (list.length > 0 ? list : undefined);

const framesOf = ({ first, last }: Given) => ({ first_frame_url: first, last_frame_url: last });
const referencesOf = ({ images, videos, audios }: Partial<Given>) => ({
  reference_image_urls: filled(images ?? []),
  reference_video_urls: filled(videos ?? []),
  reference_audio_urls: filled(audios ?? []),
});

/** The reference videos with the source clip among them, for models that expect it there. */
const withSource = ({ videos, source }: Given) => [
  ...new Set([...videos, ...(source ? [source] : [])]),
];

/**
 * Reference pictures take precedence over frames, and frames over text alone. The returned label
 * and names replace the general ones of the task.
 */
const veo =
  (model: string): Write =>
  ({ first, last, images, ratio }) => {
    // Needed because the list of frames closes gaps: a last frame alone would move to the first
    // place.
    refuse([Boolean(last) && !first, 'Kie Veo needs a first frame beside the last one.']);
    const frames = [first, last].filter(Boolean);
    // With references, only the first three are sent and the frames are left out. Without them,
    // one or two frames go in the order first, last.
    const [generationType, imageUrls] =
      images.length > 0
        ? ['REFERENCE_2_VIDEO', images.slice(0, 3)]
        : frames.length > 0
          ? ['FIRST_AND_LAST_FRAMES_2_VIDEO', frames]
          : ['TEXT_2_VIDEO', undefined];
    // References fix the ratio at 16:9, whatever was requested.
    const aspect_ratio = images.length > 0 ? '16:9' : ratio('Auto');
    return {
      model,
      label: 'Kie Veo generation',
      api: 'Kie Veo',
      what: 'Veo',
      fields: { aspect_ratio, enableTranslation: true, generationType, imageUrls },
    };
  };

const wan =
  (model: string): Write =>
  (given) => {
    const { pictures, videos, audios, hasReferences, hasFrames, seconds, hasSound } = given;
    // `pictures` includes the first frame, so that counts towards the ten. The limits are tested
    // first, and their message wins if both rules are broken.
    refuse(
      [
        pictures.length > 10 || videos.length > 5 || audios.length > 5,
        'Kie Wan 3 accepts at most 10 images, 5 videos, and 5 audio references.',
      ],
      [
        hasReferences && hasFrames,
        'Kie Wan 3 cannot combine first/last frames with reference media.',
      ],
    );
    // `resolution` returns lower case, so it is raised again here, as in `1080P`. An unlisted
    // ratio becomes `adaptive` like "Auto", not 16:9.
    return {
      model,
      fields: {
        ...framesOf(given),
        ...referencesOf(given),
        resolution: given.resolution('1080p').toUpperCase(),
        aspect_ratio: given.ratio('adaptive', 'adaptive'),
        duration: seconds,
        audio: hasSound,
      },
    };
  };

/**
 * Chooses among three models by what is given: references first, then a first frame, then text
 * alone.
 */
const minimax: Write = (given) => {
  const { pictures, videos, audios, first, last, hasReferences, seconds: duration } = given;
  // The total is a rule of its own: 9 pictures, 3 videos and 1 audio file each keep their limit
  // but make 13 and are refused. A first frame may accompany references, as it counts among the
  // pictures; a last frame may not.
  refuse(
    [
      pictures.length > 9 ||
        videos.length > 3 ||
        audios.length > 3 ||
        pictures.length + videos.length + audios.length > 12,
      'Kie MiniMax H3 accepts at most 9 images, 3 videos, 3 audio files, and 12 references total.',
    ],
    [
      audios.length > 0 && pictures.length + videos.length === 0,
      'Kie MiniMax H3 audio references require an image or video reference.',
    ],
    [
      hasReferences && Boolean(last),
      'Kie MiniMax H3 first/last frames cannot be combined with reference media.',
    ],
  );
  // From here a first frame is sent as the first reference picture, not as a frame.
  if (hasReferences) {
    const references = {
      reference_image_urls: pictures,
      reference_video_urls: videos,
      reference_audio_urls: audios,
    };
    const aspect_ratio = given.ratio('adaptive');
    return {
      model: 'minimax-h3/reference-to-video',
      fields: { duration, aspect_ratio, ...references },
    };
  }
  // With a first frame no ratio is sent; only the text model gets one.
  return first
    ? { model: 'minimax-h3/image-to-video', fields: { duration, ...framesOf(given) } }
    : {
        model: 'minimax-h3/text-to-video',
        fields: { duration, aspect_ratio: given.ratio('16:9') },
      };
};

const seedance =
  (model: string): Write =>
  (given) => {
    const { id, images, hasFrames, hasSound, webSearch, seconds } = given;
    // The source clip counts towards the three videos, but only once if it is among the references
    // already.
    const videos = withSource(given);
    // Since `videos` holds the source clip, frames together with a source are refused too, even
    // without other references.
    refuse(
      [videos.length > 3, 'Kie Seedance 2 accepts at most 3 reference videos.'],
      [
        hasFrames && images.length + videos.length > 0,
        'Kie Seedance 2 first/last frames cannot be combined with reference media.',
      ],
    );
    // Pictures after the seventh are left out, not refused. The mini model takes `adaptive` for
    // "Auto", the others 16:9.
    return {
      model,
      fields: {
        ...framesOf(given),
        ...referencesOf({ images: images.slice(0, 7), videos }),
        return_last_frame: false,
        generate_audio: hasSound,
        web_search: webSearch,
        resolution: given.resolution('720p'),
        duration: seconds,
        aspect_ratio: given.ratio(id === 'kie-seedance-2-mini' ? 'adaptive' : '16:9'),
      },
    };
  };

const newSeedance: Write = (given) => {
  const { first, last, images, audios, hasFrames, hasSound, webSearch } = given;
  const { sourceTask, seconds, hasLength } = given;
  // An edit keeps the length of its source even if a duration was asked for. An extension does so
  // only without one: with 10 seconds requested it sends the catalog length for 10, without a
  // request it sends -1.
  const followsSource = sourceTask === 'edit' || (sourceTask === 'extend' && !hasLength);
  const videos = withSource(given);
  // Includes the source clip, so an edit or an extension can't be combined with frames.
  const count = images.length + videos.length + audios.length;
  // The limits of each kind add up to exactly 50, so the total can't be exceeded without one of
  // them being exceeded.
  refuse(
    [
      images.length > 30 || videos.length > 10 || audios.length > 10 || count > 50,
      'Kie Seedance 2.5 accepts at most 30 images, 10 videos, 10 audios, and 50 references total.',
    ],
    [Boolean(last) && !first, 'Kie Seedance 2.5 last frame requires a first frame.'],
    [
      hasFrames && count > 0,
      'Kie Seedance 2.5 first/last frames cannot be combined with reference media.',
    ],
  );
  // With a source task the ratio is `adaptive`, and the requested one is ignored.
  return {
    model: 'bytedance/seedance-2-5',
    fields: {
      ...framesOf(given),
      ...referencesOf({ images, videos, audios }),
      return_last_frame: false,
      generate_audio: hasSound,
      web_search: webSearch,
      resolution: given.resolution('720p'),
      duration: followsSource ? OWN_LENGTH : seconds,
      aspect_ratio: sourceTask ? 'adaptive' : given.ratio('adaptive', 'adaptive'),
      // Without its task the clip would only be a reference for a new one.
      ...(sourceTask && { omni_reference_task_type: sourceTask }),
    },
  };
};

/**
 * One writer for three models whose names differ only in `way`, for example
 * `happyhorse-1-1/image-to-video`.
 */
const happyHorse =
  (way: 'text' | 'image' | 'reference'): Write =>
  ({ first, pictures, seconds, resolution, ratio }) => {
    // A first frame alone satisfies the reference model, because `pictures` contains it.
    refuse(
      [way === 'image' && !first, 'HappyHorse image-to-video requires an image URL.'],
      [
        way === 'reference' && pictures.length === 0,
        'HappyHorse reference-to-video requires reference image URLs.',
      ],
    );
    // The image model gets its frame and no ratio, while the other two get a ratio. The reference
    // model also gets up to nine pictures.
    return {
      model: `happyhorse-1-1/${way}-to-video`,
      fields: {
        duration: seconds,
        resolution: resolution('1080p'),
        ...(way === 'image' ? { image_urls: [first] } : { aspect_ratio: ratio('16:9') }),
        ...(way === 'reference' && { reference_image: pictures.slice(0, 9) }),
      },
    };
  };

/**
 * Keys must be in lower case, since IDs are lowered before the lookup. Some models take the
 * duration as text, hence the template strings around `seconds`. For Gemini Omni the end of the
 * clip is rounded and kept from 1 to 10: a source of 12.4 seconds ends at 10, one of 0.3 at 1, and
 * one of unknown length at the requested duration.
 */
const MODELS: Record<string, Write> = {
  'kie-veo3': veo('veo3'),
  'kie-veo3-fast': veo('veo3_fast'),
  'kie-veo3-lite': veo('veo3_lite'),

  'kie-kling-3.0': ({ first, seconds, hasSound, ratio }) => ({
    model: 'kling-3.0/video',
    label: 'Kie Kling Video',
    api: 'Kie Kling video',
    what: 'Kling video',
    fields: {
      sound: hasSound,
      duration: `${seconds}`,
      mode: 'pro',
      multi_shots: false,
      image_urls: first && [first],
      aspect_ratio: ratio('1:1', '1:1'),
    },
  }),

  'kie-kling-3.0-motion-control': ({ first, source, sourceSeconds, resolution }) => {
    // Both inputs are put into lists below without a further test, so they have to be present from
    // here on.
    refuse(
      [!first, 'Kie Kling Motion Control requires a character image input'],
      [!source, 'Kie Kling Motion Control requires a motion reference video input'],
    );
    return {
      model: 'kling-3.0/motion-control',
      label: 'Kie Kling Motion Control',
      what: 'motion control',
      fields: {
        input_urls: [first],
        video_urls: [source],
        mode: resolution('720p'),
        character_orientation: characterOrientationFor(sourceSeconds),
        background_source: 'input_video',
      },
    };
  },

  'kie-kling-3-turbo': ({ first, seconds, resolution, ratio }) => ({
    model: `kling/v3-turbo-${first ? 'image' : 'text'}-to-video`,
    fields: {
      duration: `${seconds}`,
      resolution: resolution('720p'),
      ...(first ? { image_urls: [first] } : { aspect_ratio: ratio('1:1', '1:1') }),
    },
  }),

  'kie-grok-imagine-video-1-5-preview': ({ pictures, seconds, resolution, ratio }) => ({
    model: 'grok-imagine-video-1-5-preview',
    fields: {
      image_urls: filled(pictures.slice(0, 7)),
      duration: seconds,
      resolution: resolution('720p'),
      // With a single picture, Kie uses the picture's own aspect ratio.
      ...(pictures.length !== 1 && { aspect_ratio: ratio('auto') }),
    },
  }),

  'kie-gemini-omni-video': ({ pictures, source, sourceSeconds, seconds, ratio }) => ({
    model: 'gemini-omni-video',
    fields: {
      duration: `${seconds}`,
      image_urls: filled(pictures.slice(0, 7)),
      // The part of the clip to work on, of which Kie takes ten seconds at most.
      video_list: source && [
        { url: source, start: 0, ends: clamp(Math.round(sourceSeconds ?? seconds), 1, 10) },
      ],
      aspect_ratio: ratio('16:9'),
    },
  }),

  'kie-minimax-h3': minimax,
  'kie-happyhorse-text-to-video': happyHorse('text'),
  'kie-happyhorse-image-to-video': happyHorse('image'),
  'kie-happyhorse-reference-to-video': happyHorse('reference'),
  'kie-seedance-2-5': newSeedance,
  'kie-seedance-2': seedance('bytedance/seedance-2'),
  'kie-seedance-2-fast': seedance('bytedance/seedance-2-fast'),
  'kie-seedance-2-mini': seedance('bytedance/seedance-2-mini'),
  'kie-wan-3': wan('wan/3-0-video'),
  'kie-wan-3-prime': wan('wan/3-0-video-prime'),
};
