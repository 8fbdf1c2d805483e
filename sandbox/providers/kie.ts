import { randomUUID } from 'node:crypto';
import { type Call, type Fields, Refusal } from '../http/call.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import {
  isAddress,
  isFilled,
  isFlag,
  isText,
  isWholeBetween,
  refuseUnknownFields,
} from './strict.ts';
import {
  addressOf,
  clipSize,
  type MediaStudio,
  pictureSize,
  type ReadOrderState,
} from './studio.ts';

/**
 * Taken from the parameter of refuseUnknownFields, so the tables below stop compiling if that
 * function expects another form.
 */
type Rules = Parameters<typeof refuseUnknownFields>[1];

/**
 * Builds a check for a list whose length lies between both limits, inclusive. areAddresses(1, 1)
 * takes exactly one address, and only a least of 0 lets an empty list pass.
 */
const areAddresses = (least: number, most: number) => (value: unknown) =>
  Array.isArray(value) &&
  value.length >= least &&
  value.length <= most &&
  value.every((one) => isAddress(one));
/**
 * Each part must start at exactly 0 and end at a whole number from 1 to 10. An empty list passes,
 * since every holds for no elements.
 */
const areParts = (value: unknown) =>
  Array.isArray(value) &&
  value.every(
    ({ url, start, ends }) => isAddress(url) && start === 0 && isWholeBetween(1, 10)(ends),
  );
const SHAPES = [
  '1:1',
  '1:4',
  '1:8',
  '2:3',
  '3:2',
  '3:4',
  '4:1',
  '4:3',
  '4:5',
  '5:4',
  '8:1',
  '9:16',
  '16:9',
  '9:21',
  '21:9',
];
const UPRIGHT_AND_WIDE = ['1:1', '16:9', '9:16'];
const RESOLUTIONS = ['480p', '720p', '1080p'];
/**
 * The duration comes as text here, unlike in the rules that use isWholeBetween directly. Number
 * turns "7" into 7 for the range check, and words into NaN.
 */
const isSecondsInText = (value: unknown) => isText(value) && isWholeBetween(3, 15)(Number(value));

/** The duration for as long as the source video. */
const OWN_LENGTH = -1;

/**
 * Kept apart from REFERENCES because refuseMix forbids using both at once, although models that
 * spread both accept either.
 */
const FRAMES: Rules = { first_frame_url: isAddress, last_frame_url: isAddress };
const REFERENCES: Rules = {
  reference_image_urls: areAddresses(0, 30),
  reference_video_urls: areAddresses(0, 10),
  reference_audio_urls: areAddresses(0, 10),
};
/**
 * Also the base of the rules for seedance-2-5, which overrides the duration, so a change here
 * reaches that model too.
 */
const SEEDANCE: Rules = {
  ...FRAMES,
  ...REFERENCES,
  resolution: RESOLUTIONS,
  duration: isWholeBetween(4, 30),
  return_last_frame: isFlag,
  generate_audio: isFlag,
  web_search: isFlag,
  aspect_ratio: ['adaptive', ...SHAPES],
};

/** The fields that each model accepts besides the prompt. The first matching name counts. */
const MARKET: [name: RegExp, rules: Rules][] = [
  [/^nano-banana-2-lite$/, { image_urls: areAddresses(0, 10), aspect_ratio: ['auto', ...SHAPES] }],
  [
    /^nano-banana-(?:2|pro)$/,
    {
      image_input: areAddresses(0, 14),
      aspect_ratio: ['auto', ...SHAPES],
      resolution: ['1K', '2K', '4K'],
      output_format: ['png', 'jpg'],
    },
  ],
  [/^gpt-image-2-text-to-image$/, { aspect_ratio: ['auto', ...SHAPES] }],
  [
    /^gpt-image-2-image-to-image$/,
    { aspect_ratio: ['auto', ...SHAPES], input_urls: areAddresses(1, 1) },
  ],
  [/^grok-imagine-image-2-0\/text-to-image$/, { aspect_ratio: SHAPES }],
  [
    /^seedream\/5-(?:lite|pro)-(?:text|image)-to-image$/,
    {
      aspect_ratio: SHAPES,
      quality: ['basic', 'high'],
      output_format: ['png'],
      image_urls: areAddresses(1, 14),
    },
  ],
  [
    /^kling-3\.0\/video$/,
    {
      sound: isFlag,
      duration: isSecondsInText,
      mode: ['std', 'pro'],
      multi_shots: isFlag,
      aspect_ratio: UPRIGHT_AND_WIDE,
      image_urls: areAddresses(1, 2),
    },
  ],
  [
    /^kling-3\.0\/motion-control$/,
    {
      input_urls: areAddresses(1, 1),
      video_urls: areAddresses(1, 1),
      mode: ['720p', '1080p'],
      character_orientation: ['image', 'video'],
      background_source: ['input_video', 'input_image'],
    },
  ],
  [
    /^kling\/v3-turbo-text-to-video$/,
    { duration: isSecondsInText, resolution: RESOLUTIONS, aspect_ratio: UPRIGHT_AND_WIDE },
  ],
  [
    /^kling\/v3-turbo-image-to-video$/,
    { duration: isSecondsInText, resolution: RESOLUTIONS, image_urls: areAddresses(1, 1) },
  ],
  [
    /^grok-imagine-video-1-5-preview$/,
    {
      image_urls: areAddresses(1, 7),
      duration: isWholeBetween(1, 15),
      resolution: ['480p', '720p'],
      aspect_ratio: ['auto', ...SHAPES],
    },
  ],
  [
    /^gemini-omni-video$/,
    {
      duration: ['6', '8', '10'],
      image_urls: areAddresses(1, 7),
      video_list: areParts,
      aspect_ratio: ['16:9', '9:16'],
    },
  ],
  [
    /^minimax-h3\/(?:text|image|reference)-to-video$/,
    {
      ...FRAMES,
      ...REFERENCES,
      duration: isWholeBetween(4, 15),
      aspect_ratio: ['adaptive', ...SHAPES],
    },
  ],
  [
    /^happyhorse-1-1\/(?:text|image|reference)-to-video$/,
    {
      duration: isWholeBetween(3, 15),
      resolution: ['720p', '1080p'],
      aspect_ratio: SHAPES,
      image_urls: areAddresses(1, 1),
      reference_image: areAddresses(1, 9),
    },
  ],
  [/^bytedance\/seedance-2(?:-fast|-mini)?$/, SEEDANCE],
  [
    /^bytedance\/seedance-2-5$/,
    {
      ...SEEDANCE,
      // Must stand after the spread to replace the duration from SEEDANCE. It admits -1 besides 4
      // to 30, and refuseChange demands that -1 for an edit.
      duration: (value) => value === OWN_LENGTH || isWholeBetween(4, 30)(value),
      omni_reference_task_type: ['edit', 'extend'],
    },
  ],
  [
    /^wan\/3-0-video(?:-prime)?$/,
    {
      ...FRAMES,
      ...REFERENCES,
      duration: isWholeBetween(2, 30),
      audio: isFlag,
      resolution: ['480P', '720P', '1080P'],
      aspect_ratio: ['adaptive', ...SHAPES],
    },
  ],
];

/**
 * Checked against the whole body, because Veo orders have no nested input. That is why prompt and
 * model are listed here, unlike in MARKET.
 */
const VEO: Rules = {
  prompt: isText,
  model: ['veo3', 'veo3_fast', 'veo3_lite'],
  enableTranslation: isFlag,
  aspect_ratio: ['Auto', '16:9', '9:16'],
  imageUrls: areAddresses(1, 3),
  generationType: ['TEXT_2_VIDEO', 'FIRST_AND_LAST_FRAMES_2_VIDEO', 'REFERENCE_2_VIDEO'],
};

/** Why a model refuses to edit or extend its reference video. The source decides about the result. */
function refuseChange({ omni_reference_task_type: task, ...input }: Fields) {
  // Without a task it is an ordinary order, to which the demands below don't apply.
  if (!task) return undefined;
  if (!hasMedia(input.reference_video_urls)) return 'reference_video_urls is missing';
  if (input.aspect_ratio !== 'adaptive') return 'aspect_ratio must be adaptive';
  // Only an edit is bound to the length of its source. An extension may keep any duration that
  // passed the field rules, such as 10.
  return task === 'edit' && input.duration !== OWN_LENGTH ? 'duration must be -1' : undefined;
}

/**
 * Searches the JSON text for "http:" or "https:", so it finds addresses at any depth. An empty
 * list or a missing value counts as no media. The prompt must be taken out first, or a link in its
 * words would count too.
 */
const hasMedia = (value: unknown) => /https?:/.test(JSON.stringify(value ?? ''));

/** Refuses combinations of fields that the model doesn't accept, though each field is valid. */
function refuseMix(name: string, { prompt, ...input }: Fields) {
  // The rest leaves out both frames, so that hasMedia(others) finds only references and not the
  // frames themselves.
  const { first_frame_url: first, last_frame_url: last, ...others } = input;
  const given = hasMedia(input);
  // The first reason that applies wins. The patterns want a slash, a hyphen or the start before
  // the words, so "happyhorse-1-1/text-to-video" and "gpt-image-2-text-to-image" both match. A
  // name with neither form, such as "nano-banana-2", may come with or without media.
  const reason = !isText(prompt)
    ? 'prompt cannot be empty'
    : /(?:^|[/-])text-to-/.test(name) && given
      ? 'This model takes no media'
      : /(?:^|[/-])(?:image|reference)-to-/.test(name) && !given
        ? 'Media are missing'
        : (first || last) && hasMedia(others)
          ? 'First and last frames cannot be used with references'
          : name === 'bytedance/seedance-2-5' && last && !first
            ? 'first_frame_url is missing'
            : refuseChange(input);
  if (reason) throw new Refusal(422, reason);
}

/**
 * isKnown tells a listed field with a bad value from a field that the rules don't list.
 */
const sayWhy = (field: string, isKnown: boolean) =>
  isKnown ? `${field} is not within the range of allowed options` : `Unknown field ${field}`;

/** Kie's tasks for all models, those for Veo, and its file uploads. */
export function standInForKie(studio: MediaStudio): ProviderStandIn {
  // The order is a function that gives the current state, not a finished result. The owner is the
  // bearer that created the task, and isVeo keeps the two record routes from reading each other's
  // tasks.
  const tasks = new Map<string, { order: ReadOrderState; owner: string; isVeo: boolean }>();

  function admit(call: Call) {
    if (!call.bearer) throw new Refusal(401, 'You do not have access permissions');
  }

  // Checks the bearer before the content type, so a call lacking both gets 401 and not 415. The
  // type must equal the text exactly.
  function readOrder(call: Call) {
    admit(call);
    if (call.header('content-type') === 'application/json') return call.json();
    throw new Refusal(415, 'Content-Type must be application/json');
  }

  function begin({ bearer: owner }: Call, model: string, input: Fields, isClip: boolean) {
    const caption = { model, prompt: String(input.prompt ?? '') };
    const sources = studio.sourcesIn(input);
    // Without its hyphens the UUID is 32 characters long.
    const taskId = randomUUID().replaceAll('-', '');
    // A missing duration becomes NaN and the -1 for the source's own length isn't above 0, so both
    // end as 5 seconds below. The text "7" becomes 7.
    const seconds = Number(input.duration);
    const order = isClip
      ? studio.film(
          caption,
          clipSize(input.aspect_ratio, input.resolution),
          seconds > 0 ? seconds : 5,
          sources,
        )
      : studio.paint(caption, pictureSize(input.aspect_ratio, input.resolution), 1, sources);
    // No pattern in MARKET admits a name that starts with "veo", so tasks from createTask are
    // never marked as Veo's.
    tasks.set(taskId, { order, owner, isVeo: model.startsWith('veo') });
    return { code: 200, msg: 'success', data: { taskId } };
  }

  async function createTask(call: Call) {
    const { model, input, ...others } = await readOrder(call);
    // The empty list stands in when no name matches, which leaves rules undefined for the refusal
    // below.
    const [, rules] = MARKET.find(([name]) => name.test(`${model}`)) ?? [];
    if (!rules) throw new Refusal(422, `The model ${model} is not supported`);
    // Noted before the fields are checked, so the notes also hold orders that are refused
    // afterwards.
    call.notes.order = { model, input };
    refuseUnknownFields(others, { callBackUrl: isAddress }, sayWhy, 422);
    // The prompt is added here because MARKET leaves it out. refuseMix comes after this, since it
    // judges combinations of fields that are valid by themselves.
    refuseUnknownFields(input as Fields, { prompt: isText, ...rules }, sayWhy, 422);
    refuseMix(`${model}`, input as Fields);
    // The name decides between clip and picture. "bytedance/seedance-2" and
    // "kling-3.0/motion-control" contain no "video", hence the other two words. A new clip model
    // whose name has none of them would be painted as a picture.
    return begin(call, `${model}`, input as Fields, /video|seedance|motion/.test(`${model}`));
  }

  async function generateVeo(call: Call) {
    const order = await readOrder(call);
    call.notes.order = order;
    refuseUnknownFields(order, VEO, sayWhy, 422);
    const isFromWords = order.generationType === 'TEXT_2_VIDEO';
    // Refuses both mismatches at once: words only with addresses (true === true), and any other
    // type without them (false === false). A missing generationType counts as needing pictures.
    if (isFromWords === hasMedia(order.imageUrls)) throw new Refusal(422, 'imageUrls do not fit');
    return begin(call, `${order.model}`, order, true);
  }

  function find(call: Call, isVeo: boolean) {
    admit(call);
    const taskId = call.query.get('taskId') ?? '';
    const task = tasks.get(taskId);
    // admit has ensured a bearer, so an unknown id, whose owner is undefined, can't match it.
    // Unknown tasks, tasks of another bearer and tasks of the other kind all get the same refusal.
    const isOwn = task?.owner === call.bearer && task.isVeo === isVeo;
    if (!isOwn) throw new Refusal(422, 'recordInfo is null');
    // Reads the state anew at each request. The paths in files are replaced by full addresses,
    // while status and error pass through.
    const { files, ...work } = task.order();
    return { taskId, ...work, urls: files.map((path) => addressOf(call, path)) };
  }

  function recordInfo(call: Call) {
    const { taskId, status, error = '', urls } = find(call, false);
    const state = { in_progress: 'generating', completed: 'success', failed: 'fail' }[status];
    // The result is JSON text inside the JSON answer, so a client has to parse it a second time.
    // It stays empty until the task is completed.
    const resultJson = status === 'completed' ? JSON.stringify({ resultUrls: urls }) : '';
    return {
      code: 200,
      msg: 'success',
      data: { taskId, state, resultJson, failMsg: error, creditsConsumed: 12, costTime: 8 },
    };
  }

  function veoRecordInfo(call: Call) {
    const { taskId, status, error = '', urls } = find(call, true);
    // Veo's answer gives the state as a number and the result as a plain object, or null until
    // completion, where recordInfo uses words and JSON text.
    const successFlag = { in_progress: 0, completed: 1, failed: 3 }[status];
    const response = status === 'completed' ? { taskId, resultUrls: urls } : null;
    const data = { taskId, successFlag, response, errorMessage: error };
    return { code: 200, msg: 'success', data };
  }

  // Both upload routes end here. The name is checked before anything is stored, and the notes get
  // the number of bytes instead of the content.
  function keep(call: Call, bytes: Buffer, type: string, fileName: unknown) {
    if (!isFilled(fileName)) throw new Refusal(400, 'fileName is missing');
    Object.assign(call.notes, { type, size: bytes.length, fileName });
    const downloadUrl = addressOf(call, studio.keep(bytes, type, `${fileName}`));
    return { success: true, code: 200, msg: 'File uploaded successfully', data: { downloadUrl } };
  }

  return {
    settings: { MORLAVEX_KIE_API_URL: '/kie', MORLAVEX_KIE_UPLOAD_URL: '/kie-files' },
    areas: [
      {
        routes: {
          'POST /kie/api/v1/jobs/createTask': createTask,
          'GET /kie/api/v1/jobs/recordInfo': recordInfo,
          'POST /kie/api/v1/veo/generate': generateVeo,
          'GET /kie/api/v1/veo/record-info': veoRecordInfo,
          'GET /kie/api/v1/chat/credit': (call) => {
            admit(call);
            return { code: 200, msg: 'success', data: 12345 };
          },
          'POST /kie-files/api/file-base64-upload': async (call) => {
            const { base64Data, fileName } = await readOrder(call);
            // Splits "data:image/png;base64,AAAA" into "image/png" and "AAAA". The s flag lets the
            // data contain line breaks. A type with further parameters before ";base64" doesn't
            // match and is refused.
            const [, type, data] = /^data:([^;,]+);base64,(.+)$/s.exec(`${base64Data}`) ?? [];
            if (!type || !data) throw new Refusal(400, 'base64Data is no data URL');
            return keep(call, Buffer.from(data, 'base64'), type, fileName);
          },
          'POST /kie-files/api/file-stream-upload': async (call) => {
            // Calls admit directly, because readOrder would refuse a form for not being JSON.
            admit(call);
            const form = await call.multipart();
            const file = form.get('file');
            // A text field gives a string and a missing one null, so this check catches both.
            if (!(file instanceof Blob)) throw new Refusal(400, 'file is missing');
            const bytes = Buffer.from(await file.arrayBuffer());
            return keep(call, bytes, file.type, form.get('fileName'));
          },
        },
        // Repeats the HTTP status as the code in the body, in the same place where successful
        // answers carry 200.
        wordRefusal: ({ status, message }) => ({ code: status, msg: message }),
      },
    ],
  };
}
