import type { Sizes, SizeTable } from './sizes.ts';

export interface RunwareVideoModel {
  /** Runware's name of the model. */
  model: string;
  /** The sizes for each resolution. The first resolution is the default. */
  sizes: SizeTable;
  aspectRatio?: string;
  /** Runware's names of resolutions, where they differ from ours. */
  words?: Record<string, string>;
  /** With frames, no resolution is sent either. The size always comes from the frames. */
  framesAlone?: true;
  /** Whether the clip to edit or extend has an input field of its own. */
  supportsSourceVideo?: true;
  /** With reference media, a resolution is sent instead of a size. */
  shapesByReferences?: true;
  /** Whether sound can be switched on and off. */
  hasSound?: true;
  isDraft?: true;
  /** Whether any length is accepted, not only the listed ones. */
  takesAnyLength?: true;
  maxPromptLength?: number;
}

const HD: SizeTable = { '720p': { '16:9': [1280, 720] } };
const FULL_HD: SizeTable = { ...HD, '1080p': { '16:9': [1920, 1080] } };
const VEO: Omit<RunwareVideoModel, 'model'> = {
  sizes: { ...FULL_HD, '4k': { '16:9': [3840, 2160] } },
  words: { '4k': '4K' },
};

const WAN: Omit<RunwareVideoModel, 'model'> = {
  sizes: {
    '1080p': { '16:9': [1920, 1080] },
    '720p': { '16:9': [1280, 720] },
    '480p': { '16:9': [832, 480] },
  },
  hasSound: true,
  shapesByReferences: true,
};

const FLUX: RunwareVideoModel = {
  model: 'bfl:flux@3-video',
  sizes: {
    '720p': { '16:9': [1280, 704], '2:1': [1344, 672], '4:3': [1088, 800] },
    '1080p': { '16:9': [1920, 1088], '4:3': [1632, 1216] },
  },
  hasSound: true,
  framesAlone: true,
};

const SEEDANCE_720P: Sizes = {
  '1:1': [960, 960],
  '4:3': [1112, 834],
  '16:9': [1280, 720],
  '21:9': [1470, 630],
};
const SEEDANCE_SMALL: Sizes = { '4:3': [752, 560], '16:9': [864, 496], '21:9': [992, 432] };
const SEEDANCE_1080P: Sizes = {
  '1:1': [1440, 1440],
  '4:3': [1664, 1248],
  '16:9': [1920, 1080],
  '21:9': [2206, 946],
};
const SEEDANCE: SizeTable = {
  '480p': { ...SEEDANCE_SMALL, '1:1': [512, 512] },
  '720p': SEEDANCE_720P,
};

/** The video models. Their other capabilities are in the catalog. */
export const RUNWARE_VIDEO_MODELS: Record<string, RunwareVideoModel> = {
  'runware-wan-3': { ...WAN, model: 'alibaba:wan@3.0' },
  'runware-wan-3-prime': { ...WAN, model: 'alibaba:wan@3.0-prime' },
  'runware-flux-3-video': FLUX,
  'runware-flux-3-video-draft': { ...FLUX, isDraft: true },
  'runware-happyhorse-1-0': { model: 'alibaba:happyhorse@1.0', sizes: FULL_HD },
  'runware-happyhorse-1-1': {
    model: 'alibaba:happyhorse@1.1',
    sizes: {
      '720p': { '16:9': [1280, 720], '9:21': [720, 1680] },
      '1080p': { '16:9': [1920, 1080], '9:21': [1080, 2520] },
    },
  },
  'runware-kling-3-turbo': {
    model: 'klingai:kling-video@3.0-turbo',
    sizes: FULL_HD,
    takesAnyLength: true,
  },
  'runware-kling-3-omni': {
    model: 'klingai:kling-video@o3-standard',
    sizes: HD,
    framesAlone: true,
  },
  'runware-kling-3-standard': {
    model: 'klingai:kling-video@3-standard',
    sizes: HD,
    framesAlone: true,
  },
  'runware-gemini-omni': {
    model: 'google:gemini@omni-flash-1.1',
    sizes: { ...VEO.sizes, '360p': { '16:9': [640, 360] } },
    words: VEO.words,
    supportsSourceVideo: true,
  },
  'runware-seedance-2': {
    model: 'bytedance:seedance@2.0',
    sizes: {
      ...SEEDANCE,
      '1080p': SEEDANCE_1080P,
      '4k': { '1:1': [2160, 2160], '16:9': [3840, 2160] },
    },
  },
  'runware-seedance-2-fast': { model: 'bytedance:seedance@2.0-fast', sizes: SEEDANCE },
  'runware-seedance-2-mini': {
    model: 'bytedance:seedance@2.0-mini',
    sizes: { ...SEEDANCE, '480p': { ...SEEDANCE_SMALL, '1:1': [640, 640] } },
  },
  'runware-seedance-2-5': {
    model: 'bytedance:seedance@2.5',
    sizes: {
      '720p': SEEDANCE_720P,
      '480p': { '16:9': [854, 480] },
      '1080p': SEEDANCE_1080P,
    },
    hasSound: true,
    supportsSourceVideo: true,
  },
  'runware-grok-imagine-video-1-5': {
    model: 'xai:grok-imagine@video-1.5',
    sizes: {
      '480p': { '1:1': [480, 480], '4:3': [640, 480], '16:9': [848, 480], '3:2': [720, 480] },
      '720p': { '16:9': [1280, 720] },
      '1080p': { '1:1': [1424, 1424], '16:9': [1904, 1072] },
    },
    aspectRatio: '1:1',
  },
  'runware-veo-3-1': { ...VEO, model: 'google:3@2' },
  'runware-veo-3-1-fast': { ...VEO, model: 'google:3@3' },
  'runware-veo-3-1-lite': { model: 'google:veo@3.1-lite', sizes: FULL_HD },
  'runware-minimax-h3': {
    model: 'minimax:h3@0',
    sizes: { '2k': { '16:9': [2560, 1440], '21:9': [2944, 1248] } },
    framesAlone: true,
    maxPromptLength: 2000,
  },
  'runware-minimax-h3-max': {
    model: 'minimax:h3@max',
    sizes: { '768p': { '16:9': [1344, 768] }, '480p': { '16:9': [832, 480] } },
    maxPromptLength: 7000,
  },
};
