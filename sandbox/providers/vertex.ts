/*
 * Signs in service accounts, draws pictures and makes films in the forms of Vertex AI, with the
 * drawing itself left to shared code. A picture is drawn within its request. A film becomes an
 * order in `works`, under an operation name or an interaction id that the client sends back to
 * read the state, and the finished clip travels as base64 inside the answer. Requests outside the
 * sign-in pass `admit`, which wants a bearer token of the form that `signIn` gives out. An order
 * enters `works` after the checks, so a refused request leaves nothing there.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import {
  type Model,
  readInlineInteraction,
  wordGoogleRefusal,
} from '../gateway/google-requests.ts';
import { drawPicture } from '../gateway/pictures.ts';
import { type Call, type Fields, Refusal } from '../http/call.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import { isObject, isText, refuseUnknownFields } from './strict.ts';
import { clipSize, type MediaStudio, pictureSize, type ReadOrderState } from './studio.ts';

const PROJECT = '/vertex/v1beta1/projects/:project/locations/:location';
const TOKEN = 'ya29.sandbox-';
const SCOPE = 'https://www.googleapis.com/auth/cloud-platform';
const AUDIENCE = 'https://oauth2.googleapis.com/token';

const RATIOS = '1:1 1:4 1:8 2:3 3:2 3:4 4:1 4:3 4:5 5:4 8:1 9:16 16:9 21:9'.split(' ');
/**
 * The keys are also the list of picture models: `paint` answers 404 for a name that has no entry.
 */
const IMAGE_SIZES: Record<string, string[]> = {
  'gemini-3.1-flash-image': ['512', '1K', '2K', '4K'],
  'gemini-3.1-flash-lite-image': ['1K'],
};
const OMNI_MODELS = new Map<string, Model>(
  ['gemini-omni-1.1-flash-preview', 'gemini-omni-1.1-flash'].map((name) => [
    name,
    { makes: 'video', images: 6, videos: 3 },
  ]),
);
const VEO_MODELS = ['veo-3.1-fast-generate-001', 'veo-3.1-lite-generate-001'];
const INSTANCE = {
  prompt: isText,
  image: isObject,
  lastFrame: isObject,
  referenceImages: isObject,
};
/**
 * `includes` compares without conversion, so a duration of 8 passes and the text '8' is refused.
 */
const PARAMETERS = {
  sampleCount: [1],
  durationSeconds: [4, 6, 8],
  resolution: ['720p', '1080p'],
  aspectRatio: ['16:9', '9:16'],
};

const sayWhy = (field: string, isKnown: boolean) =>
  isKnown ? `Invalid value at '${field}'` : `Unknown name "${field}": Cannot find field.`;
const refuse = (message: string) => new Refusal(400, message);

/** Google's Vertex AI, and the sign-in of its service accounts. */
export function standInForVertex(studio: MediaStudio): ProviderStandIn {
  // Operations and interactions share this map. `input` is empty for an operation, as only
  // `readInteraction` repeats what the user sent.
  const works = new Map<string, { order: ReadOrderState; input: unknown[] }>();

  async function signIn(call: Call) {
    const form = await call.urlEncoded();
    const assertion = form.get('assertion') ?? '';
    call.notes.assertion = assertion;
    // The header and the claims are decoded; the signature is not read. An empty assertion splits
    // into one empty part, so `head` becomes {} and `claims` undefined, and the request ends in
    // the refusal below.
    const [head, claims] = assertion.split('.').slice(0, 2).map(readPart);
    const isSound =
      form.get('grant_type') === 'urn:ietf:params:oauth:grant-type:jwt-bearer' &&
      head?.alg === 'RS256' &&
      claims?.scope === SCOPE &&
      claims.aud === AUDIENCE;
    if (!isSound) throw new Refusal(400, 'Invalid JWT.');
    return { access_token: TOKEN + randomUUID(), expires_in: 3599, token_type: 'Bearer' };
  }

  // Checks the token, then the location, then the content type, which a GET must send as well. The
  // route that reads a model has no location in its path and passes none here, so undefined meets
  // undefined and the check holds.
  function admit(call: Call, location?: string) {
    if (!call.bearer.startsWith(TOKEN)) {
      throw new Refusal(401, 'Request had invalid authentication credentials.');
    }
    if (call.params.location !== location) throw new Refusal(404, 'No such location.');
    if (call.header('content-type') !== 'application/json') throw refuse('Only JSON is taken.');
  }

  /** Handles the methods of a model: drawing a picture, starting a clip and reading its state. */
  async function callModel(call: Call) {
    const [model = '', method] = (call.params.method ?? '').split(':');
    const body = await call.json();
    // Pictures branch off before `admit` because they are served at 'global' and the films below
    // at 'us-central1'; `paint` makes its own call.
    if (method === 'generateContent') return paint(call, model, body);
    admit(call, 'us-central1');
    if (!VEO_MODELS.includes(model)) throw new Refusal(404, `Publisher Model ${model} not found.`);
    if (method === 'predictLongRunning') return film(call, model, body);
    call.notes.asksFor = body.operationName;
    return readOperation(String(body.operationName));
  }

  async function paint(call: Call, model: string, body: Fields) {
    admit(call, 'global');
    const sizes = IMAGE_SIZES[model];
    if (!sizes) throw new Refusal(404, `Publisher Model ${model} not found.`);
    refuseUnknownFields(body, { contents: isObject, generationConfig: isObject }, sayWhy);
    const [{ parts }] = body.contents as [{ parts: Fields[] }];
    // `imageConfig` is taken out first because it has rules of its own, and the check of `config`
    // would refuse it as an unknown field.
    const { imageConfig, ...config } = body.generationConfig as { imageConfig: Fields };
    refuseUnknownFields(config, { responseModalities: isObject }, sayWhy);
    refuseUnknownFields(imageConfig, { aspectRatio: RATIOS, imageSize: sizes }, sayWhy);
    const sources = parts.flatMap(({ inlineData }) =>
      inlineData ? bytesOf(inlineData, 'data') : [],
    );
    const prompt = parts.map(({ text = '' }) => text).join('');
    call.notes.fields = { model, prompt, ...imageConfig, pictures: sources.length };
    // For 16:9 at '2K' the side is 2048 and the root of the ratio 4/3, which gives 2730 by 1536
    // after rounding to even lengths.
    const size = pictureSize(imageConfig.aspectRatio, imageConfig.imageSize);
    const data = (await drawPicture(size, { model, prompt }, sources)).toString('base64');
    const made = [{ text: 'Here it is.' }, { inlineData: { mimeType: 'image/png', data } }];
    return { candidates: [{ content: { role: 'model', parts: made }, finishReason: 'STOP' }] };
  }

  function film(call: Call, model: string, body: Fields) {
    refuseUnknownFields(body, { instances: isObject, parameters: isObject }, sayWhy);
    const [instance] = body.instances as [Fields];
    const parameters = body.parameters as Fields;
    refuseUnknownFields(instance, INSTANCE, sayWhy);
    refuseUnknownFields(parameters, PARAMETERS, sayWhy);
    const { prompt, image, lastFrame, referenceImages = [] } = instance;
    const references = (referenceImages as Fields[]).map(({ image: picture, ...reference }) => {
      refuseUnknownFields(reference, { referenceType: ['asset'] }, sayWhy);
      return picture;
    });
    const frames = [image, lastFrame].filter(Boolean);
    // 1080p, a last frame or a reference each make 8 seconds the one accepted length, and a
    // missing duration is then refused too. A first frame alone does not.
    const isWhole = parameters.resolution === '1080p' || lastFrame || references.length > 0;
    if (references.length > (model.includes('lite') ? 0 : 3)) throw refuse('Too many references.');
    // The product is above zero just when both kinds are present.
    if (references.length * frames.length > 0) throw refuse('Frames or references, not both.');
    if (isWhole && parameters.durationSeconds !== 8) throw refuse('Only 8 seconds are supported.');
    call.notes.fields = {
      model,
      prompt,
      ...parameters,
      frames: frames.length,
      references: references.length,
    };
    const sources = [...frames, ...references].flatMap((one) => bytesOf(one, 'bytesBase64Encoded'));
    const size = clipSize(parameters.aspectRatio, parameters.resolution);
    const caption = { model, prompt: `${prompt}` };
    const order = studio.film(caption, size, Number(parameters.durationSeconds), sources);
    const { project, location } = call.params;
    const path = `projects/${project}/locations/${location}/publishers/google/models/${model}`;
    const name = `${path}/operations/${randomUUID()}`;
    works.set(name, { order, input: [] });
    return { name };
  }

  function find(name: string) {
    const work = works.get(name);
    if (work) return work;
    throw new Refusal(404, `${name} not found.`);
  }

  function readOperation(name: string) {
    const { status, error, files } = find(name).order();
    if (status === 'in_progress') return { name };
    if (error) return { name, done: true, error: { code: 13, message: error } };
    const videos = files.map((path) => ({ bytesBase64Encoded: read(path), mimeType: 'video/mp4' }));
    return { name, done: true, response: { videos } };
  }

  // The paths come from `files`, which the studio fills once the clip is completed, so `open` is
  // expected to find it.
  const read = (path: string) => studio.open(path)!.bytes.toString('base64');

  async function interact(call: Call) {
    admit(call, 'global');
    const sent = await call.json();
    readInlineInteraction(sent, OMNI_MODELS);
    const { response_format: formats, input, background, ...body } = sent;
    const parts = input as Fields[];
    const [format = {}] = formats as Fields[];
    call.notes.background = background;
    // The note leaves out each part's `data`, which holds media in base64, and lifts the fields of
    // the first format to the top level.
    call.notes.body = { ...body, ...format, input: parts.map(({ data: _, ...part }) => part) };
    const sources = parts.flatMap((part) => (part.data ? bytesOf(part, 'data') : []));
    const prompt = parts.map(({ text = '' }) => text).join('');
    const size = clipSize(format.aspect_ratio, format.resolution);
    // '8s' gives 8, and a missing duration gives 5.
    const seconds = Number.parseInt(`${format.duration ?? 5}`, 10);
    const order = studio.film({ model: `${body.model}`, prompt }, size, seconds, sources);
    const id = `v1_${randomUUID()}`;
    works.set(id, { order, input: parts });
    // Without `background` the request stays open until the film is completed or has failed, with
    // a look every 50 ms. With it the answer comes at once, and the client asks `readInteraction`
    // for the rest.
    while (!background && order().status === 'in_progress') await pause(50);
    return { id, object: 'interaction', status: order().status };
  }

  /** The interaction with its steps, the first of which repeats the user's input. */
  function readInteraction(call: Call) {
    admit(call, 'global');
    const { id = '' } = call.params;
    const { order, input } = find(id);
    const { status, error, files } = order();
    // While the film is in progress, or after it has failed, `files` is empty, so the second step
    // has no content.
    const made = files.map((path) => ({ type: 'video', mime_type: 'video/mp4', data: read(path) }));
    const steps = [
      { type: 'user_input', content: input },
      { type: 'model_output', content: made },
    ];
    return { id, status, steps, ...(error && { error: { message: error } }) };
  }

  return {
    settings: { MORLAVEX_VERTEX_API_URL: '/vertex' },
    areas: [
      {
        routes: { 'POST /vertex/token': signIn },
        // The sign-in has an area of its own because its refusals take the OAuth form, unlike
        // those of the routes below.
        wordRefusal: ({ message }) => ({ error: 'invalid_grant', error_description: message }),
      },
      {
        routes: {
          [`POST ${PROJECT}/publishers/google/models/:method`]: callModel,
          [`POST ${PROJECT}/interactions`]: interact,
          [`GET ${PROJECT}/interactions/:id`]: readInteraction,
          'GET /vertex/v1beta1/publishers/google/models/:model': (call) => {
            admit(call);
            return { name: `publishers/google/models/${call.params.model}` };
          },
        },
        wordRefusal: wordGoogleRefusal,
      },
    ],
  };
}

/**
 * An empty part is read as {} because JSON.parse throws on empty text.
 */
const readPart = (part: string): Fields =>
  JSON.parse(Buffer.from(part, 'base64url').toString() || '{}');

/**
 * Gives a list of one, to suit `flatMap`. Callers name the field that holds the bytes, as it
 * differs between the interfaces, and either spelling of the media type will do. Data that is not
 * text, or that comes without a type, is refused.
 */
function bytesOf(medium: unknown, field: string) {
  const { [field]: data, ...type } = medium as Fields;
  if (isText(data) && (type.mimeType ?? type.mime_type)) return [Buffer.from(`${data}`, 'base64')];
  throw refuse('Invalid media input.');
}
