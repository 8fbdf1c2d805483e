import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { Answer, type Call, type Fields, Refusal } from '../http/loopback-server.ts';
import type { ProviderStandIn } from './server.ts';
import { addressOf, clipSize, type Order, pictureSize, type Studio } from './studio.ts';

interface StoredFile {
  path: string;
  type: string;
  /** The first look at a file always finds it in preparation. */
  wasSeen: boolean;
}
interface Interaction {
  order: Order;
  makesVideo: boolean;
}

const STATES: Record<number, string> = {
  400: 'INVALID_ARGUMENT',
  403: 'PERMISSION_DENIED',
  404: 'NOT_FOUND',
  429: 'RESOURCE_EXHAUSTED',
  503: 'UNAVAILABLE',
};

const fieldsOf = (value: unknown) => (value && typeof value === 'object' ? value : {}) as Fields;

/** The Gemini interface of Google: files, interactions with pictures or videos, and Veo. */
export function standInForGoogle(studio: Studio): ProviderStandIn {
  const files = new Map<string, StoredFile>();
  const interactions = new Map<string, Interaction>();
  const operations = new Map<string, Order>();

  function admit(call: Call) {
    if (!call.header('x-goog-api-key') && !call.query.get('key')) {
      throw new Refusal(403, 'Method does not allow unregistered callers.');
    }
  }

  const fileAddress = (call: Call, id: string) => addressOf(call, `/gemini/v1beta/files/${id}`);

  /** Puts a finished clip among the files. */
  function publish(call: Call, id: string, path = '') {
    if (!files.has(id)) files.set(id, { path, type: 'video/mp4', wasSeen: false });
    return fileAddress(call, id);
  }

  function describeFile(call: Call, id: string) {
    const file = files.get(id);
    if (!file) throw new Refusal(404, `File ${id} not found`);
    const state = file.wasSeen ? 'ACTIVE' : 'PROCESSING';
    file.wasSeen = true;
    return { name: `files/${id}`, uri: fileAddress(call, id), mimeType: file.type, state };
  }

  async function beginUpload(call: Call) {
    admit(call);
    const id = randomUUID();
    const type = call.header('x-goog-upload-header-content-type');
    files.set(id, { path: '', type, wasSeen: false });
    const uploadUrl = addressOf(call, `/gemini/uploads/${id}`);
    return new Answer('{}', { 'x-goog-upload-url': uploadUrl });
  }

  async function finishUpload(call: Call) {
    const { id = '' } = call.params;
    const file = files.get(id);
    if (!file) throw new Refusal(404, 'No such upload');
    const bytes = await call.bytes();
    call.notes.size = bytes.length;
    file.path = studio.keep(bytes, file.type);
    return { file: describeFile(call, id) };
  }

  function readFile(call: Call) {
    admit(call);
    const [id = '', action] = (call.params.name ?? '').split(':');
    if (action !== 'download') return describeFile(call, id);
    const content = studio.open(files.get(id)?.path ?? '');
    if (!content) throw new Refusal(404, `File ${id} not found`);
    return new Answer(content.bytes, { 'Content-Type': content.type });
  }

  /** The pictures and clips of an interaction's parts, and of the interaction that it goes on from. */
  function sourcesOf(parts: Fields[], previousId: unknown) {
    const [earlier] = interactions.get(String(previousId))?.order().files ?? [];
    const paths = parts.map(({ uri }) => files.get(String(uri).split('/').at(-1) ?? '')?.path);
    const stored = [earlier, ...paths].map((path) => path && studio.open(path)?.bytes);
    const inline = parts.map(({ data }) => data && Buffer.from(String(data), 'base64'));
    return [...stored, ...inline].filter((bytes) => Buffer.isBuffer(bytes));
  }

  async function interact(call: Call) {
    admit(call);
    const body = await call.json();
    const { model, input, response_format, previous_interaction_id: previousId } = body;
    const parts = Array.isArray(input) ? input.map(fieldsOf) : [{ type: 'text', text: input }];
    // The bytes of pictures would bury what a test looks for.
    call.notes.body = { ...body, input: parts.map(({ data: _, ...part }) => part) };
    const prompt = String(parts.find(({ type }) => type === 'text')?.text ?? '');
    const { type, aspect_ratio, image_size, resolution } = fieldsOf(response_format);
    const caption = { model: String(model), prompt };
    const sources = sourcesOf(parts, previousId);
    const makesVideo = type === 'video';
    const seconds = Number(/duration: (\d+) seconds/.exec(prompt)?.[1] ?? 8);
    const size = image_size === '512' ? '0.5K' : image_size;
    const order = makesVideo
      ? studio.film(caption, clipSize(aspect_ratio, resolution), seconds, sources)
      : studio.paint(caption, pictureSize(aspect_ratio, size), 1, sources);
    const id = `v1_${randomUUID()}`;
    interactions.set(id, { order, makesVideo });
    while (order().status === 'in_progress') await pause(50);
    return describeInteraction(call, id);
  }

  async function describeInteraction(call: Call, id = '') {
    const interaction = interactions.get(id);
    if (!interaction) throw new Refusal(404, `Interaction ${id} not found`);
    const { status, error, files: paths } = interaction.order();
    const answer = { id, object: 'interaction', status };
    if (status === 'failed') return { ...answer, error: { message: error } };
    const [path = ''] = paths;
    if (!path) return answer;
    const media = interaction.makesVideo
      ? { type: 'video', mime_type: 'video/mp4', uri: publish(call, id, path) }
      : { type: 'image', mime_type: 'image/jpeg', data: await readAsJpeg(path) };
    return { ...answer, steps: [{ type: 'model_output', content: [media] }] };
  }

  async function readAsJpeg(path: string) {
    const { default: sharp } = await import('sharp');
    const picture = await sharp(studio.open(path)!.bytes).jpeg().toBuffer();
    return picture.toString('base64');
  }

  async function predict(call: Call) {
    admit(call);
    const [model = '', method] = (call.params.method ?? '').split(':');
    if (method !== 'predictLongRunning') throw new Refusal(404, `No method ${method}`);
    const { instances, parameters } = await call.json();
    const [instance = {}] = Array.isArray(instances) ? instances.map(fieldsOf) : [];
    const { aspectRatio, resolution, durationSeconds } = fieldsOf(parameters);
    const { prompt, image, lastFrame, referenceImages } = instance;
    const references = Array.isArray(referenceImages) ? referenceImages.map(fieldsOf) : [];
    const pictures = [image, lastFrame, ...references.map((reference) => reference.image)];
    const sources = pictures.flatMap((picture) => {
      const { bytesBase64Encoded: data } = fieldsOf(picture);
      return data ? [Buffer.from(String(data), 'base64')] : [];
    });
    Object.assign(call.notes, { model, parameters, prompt, pictures: sources.length });
    const id = randomUUID();
    const size = clipSize(aspectRatio, resolution);
    const caption = { model, prompt: String(prompt ?? '') };
    operations.set(id, studio.film(caption, size, Number(durationSeconds) || 8, sources));
    return { name: `models/${model}/operations/${id}` };
  }

  function readOperation(call: Call) {
    admit(call);
    const { model, id = '' } = call.params;
    const order = operations.get(id);
    if (!order) throw new Refusal(404, `Operation ${id} not found`);
    const { status, error, files: paths } = order();
    const name = `models/${model}/operations/${id}`;
    if (status === 'in_progress') return { name };
    if (status === 'failed') return { name, done: true, error: { code: 13, message: error } };
    const uri = `${publish(call, id, paths[0])}:download?alt=media`;
    const response = { generateVideoResponse: { generatedSamples: [{ video: { uri } }] } };
    return { name, done: true, response };
  }

  return {
    settings: { MORLAVEX_GEMINI_API_URL: '/gemini' },
    areas: [
      {
        routes: {
          'POST /gemini/upload/v1beta/files': beginUpload,
          'POST /gemini/uploads/:id': finishUpload,
          'GET /gemini/v1beta/files/:name': readFile,
          'POST /gemini/v1beta/interactions': interact,
          'GET /gemini/v1beta/interactions/:id': (call) => {
            admit(call);
            return describeInteraction(call, call.params.id);
          },
          'POST /gemini/v1beta/models/:method': predict,
          'GET /gemini/v1beta/models/:model/operations/:id': readOperation,
          'GET /gemini/v1/models': (call) => {
            admit(call);
            return { models: [] };
          },
        },
        wordRefusal: ({ status: code, message }) => ({
          error: { code, message, status: STATES[code] ?? 'UNKNOWN' },
        }),
      },
    ],
  };
}
