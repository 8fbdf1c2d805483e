/*
 * Plays Google's Gemini routes from memory, with the studio storing and producing the media. An
 * upload takes two requests: the first reserves an id and announces the size, the second delivers
 * the bytes. An interaction gathers its source bytes from inline pictures, stored files and an
 * earlier interaction, then keeps the request open until the work ends. Finished clips join the
 * same map as uploads, so they are described and downloaded in the same way.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { type Part, readInteractionOrder, wordGoogleRefusal } from '../gateway/google-requests.ts';
import { toJpeg } from '../gateway/pictures.ts';
import { Answer, type Call, type Fields, Refusal } from '../http/call.ts';
import { answerTextQuestion } from './google-texts.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import {
  addressOf,
  clipSize,
  type MediaStudio,
  pictureSize,
  type ReadOrderState,
} from './studio.ts';

interface StoredFile {
  /** The path of the stored file, or an empty text until its upload is finished. */
  path: string;
  type: string;
  /** The size announced when the upload began. */
  size?: number;
  /**
   * Whether the status was requested before. The first request always reports a file in
   * preparation.
   */
  wasSeen: boolean;
}
interface Interaction {
  order: ReadOrderState;
  input: Part[];
  makesVideo: boolean;
  /**
   * Passed on to a follow-up interaction that asks for no duration.
   */
  seconds: number;
}

const DEFAULT_SECONDS = 10;
const LONGEST_REFERENCE_SECONDS = 3;
const FILES = '/gemini/v1beta/files';

/**
 * Google's Gemini interface: files, text answers, and interactions that produce pictures or videos.
 * Google has ended its Veo models, so no operation exists.
 */
export function standInForGoogle(studio: MediaStudio): ProviderStandIn {
  const files = new Map<string, StoredFile>();
  const interactions = new Map<string, Interaction>();

  function admit(call: Call) {
    if (call.header('x-goog-api-key') || call.query.get('key')) return;
    throw new Refusal(
      403,
      "Method doesn't allow unregistered callers (callers without established identity).",
    );
  }

  function readJson(call: Call) {
    // The word boundary also lets "application/json; charset=utf-8" through.
    if (/^application\/json\b/.test(call.header('content-type'))) return call.json();
    throw new Refusal(400, 'Invalid JSON payload received. Unexpected content type.');
  }

  const fileAddress = (call: Call, id: string) => addressOf(call, `${FILES}/${id}`);

  function findFile(id: string) {
    const file = files.get(id);
    // An entry without a path is still being uploaded and is treated like an unknown file.
    if (file?.path) return file;
    const message = `You do not have permission to access the File ${id} or it may not exist.`;
    throw new Refusal(403, message);
  }

  function describeFile(call: Call, id: string) {
    const file = findFile(id);
    const state = file.wasSeen ? 'ACTIVE' : 'PROCESSING';
    // Changed after the state is read, so the first description says PROCESSING and later ones
    // ACTIVE. The answer to a finished upload is already such a first description.
    file.wasSeen = true;
    return { name: `files/${id}`, uri: fileAddress(call, id), mimeType: file.type, state };
  }

  async function beginUpload(call: Call) {
    admit(call);
    await readJson(call);
    const type = call.header('x-goog-upload-header-content-type');
    const size = Number(call.header('x-goog-upload-header-content-length'));
    const isResumable =
      call.header('x-goog-upload-protocol') === 'resumable' &&
      call.header('x-goog-upload-command') === 'start';
    // A missing length header becomes 0 and an unreadable one NaN, and both are refused here.
    if (!isResumable || !type || !size) throw new Refusal(400, 'Invalid upload request.');
    const id = randomUUID();
    files.set(id, { path: '', type, size, wasSeen: false });
    return new Answer('', { 'x-goog-upload-url': addressOf(call, `/gemini/uploads/${id}`) });
  }

  async function finishUpload(call: Call) {
    const { id = '' } = call.params;
    const file = files.get(id);
    const bytes = await call.bytes();
    call.notes.size = bytes.length;
    const isWhole =
      file?.size === bytes.length &&
      call.header('x-goog-upload-offset') === '0' &&
      call.header('x-goog-upload-command') === 'upload, finalize';
    if (!isWhole) throw new Refusal(400, 'Invalid upload request.');
    file.path = studio.keep(bytes, file.type);
    return { file: describeFile(call, id) };
  }

  /** The description of a file, or a redirect to its download, which asks for the key again. */
  function readFile(call: Call) {
    admit(call);
    // "abc:download" splits into the id "abc" and an action. A name without a colon asks for the
    // description.
    const [id = '', action] = (call.params.name ?? '').split(':');
    if (!action) return describeFile(call, id);
    // Called only for its refusal, so that no redirect leads to a file that doesn't exist.
    findFile(id);
    // `alt` is carried over because `download` accepts nothing but "media".
    const Location = addressOf(call, `/gemini/download/${id}?alt=${call.query.get('alt')}`);
    return new Answer('', { Location }, 302);
  }

  function download(call: Call) {
    admit(call);
    const { path } = findFile(call.params.id ?? '');
    if (call.query.get('alt') !== 'media') throw new Refusal(400, 'Only media can be downloaded.');
    const { bytes, type } = studio.open(path)!;
    return new Answer(bytes, { 'Content-Type': type });
  }

  // Returns a list so that text parts vanish when the caller flattens the results.
  function bytesOf(part: Part) {
    if (part.type === 'text') return [];
    if (part.type === 'image') return [Buffer.from(part.data, 'base64')];
    // The id is the last segment of the address that `describeFile` or `publish` gave out.
    const id = part.uri.split('/').at(-1) ?? '';
    const { path, wasSeen } = findFile(id);
    if (wasSeen) return [studio.open(path)!.bytes];
    throw new Refusal(400, `The File ${id} is not in an ACTIVE state and usage is not allowed.`);
  }

  function findInteraction(id: string) {
    const interaction = interactions.get(id);
    if (interaction) return interaction;
    throw new Refusal(404, `Interaction ${id} not found.`);
  }

  async function interact(call: Call) {
    admit(call);
    const body = await readJson(call);
    // A plain text as input is brought into the form of a list with one text part.
    const input = Array.isArray(body.input) ? body.input : [{ type: 'text', text: body.input }];
    // Recorded without the pictures' data, which would hide what tests look for.
    call.notes.body = { ...body, input: input.map(({ data: _, ...part }: Fields) => part) };
    const { model, parts, response_format: format, ...rest } = readInteractionOrder(body);
    const { previous_interaction_id: previousId } = rest;
    const earlier = previousId ? findInteraction(previousId) : undefined;
    // An earlier interaction that has no files yet, or failed, contributes no source.
    const [earlierPath = ''] = earlier?.order().files ?? [];
    const given = parts.flatMap(bytesOf);
    const isReference = rest.generation_config?.video_config?.task === 'reference_to_video';
    // Checked before the work starts. Pictures count as 0 seconds and pass.
    if (isReference && given.some((bytes) => secondsOf(bytes) > LONGEST_REFERENCE_SECONDS)) {
      throw new Refusal(400, 'Reference videos must not be longer than 3 seconds.');
    }
    // The earlier result comes first. `flat` removes the empty list that stands for no result but
    // leaves buffers whole, as they are not arrays.
    const sources = [studio.open(earlierPath)?.bytes ?? [], ...given].flat();

    const prompt = parts.map((part) => (part.type === 'text' ? part.text : '')).join('');
    const caption = { model, prompt };
    const makesVideo = format.type === 'video';
    const asked = makesVideo ? Number.parseInt(format.duration ?? '', 10) : 0;
    // The request goes first, then the earlier interaction, then the default. A clip of 6 seconds,
    // followed by a picture and then a clip without a duration, gives 6 again, because the
    // picture's entry hands the value on.
    const seconds = asked || earlier?.seconds || DEFAULT_SECONDS;
    const order = makesVideo
      ? studio.film(caption, clipSize(format.aspect_ratio, format.resolution), seconds, sources)
      : studio.paint(caption, sizeOf(format), 1, sources);
    const id = `v1_${randomUUID()}`;
    // Stored before the wait, since `describeInteraction` looks the order up by its id.
    interactions.set(id, { order, input: parts, makesVideo, seconds });
    // Holds the answer back until the work has finished or failed, looking again every 50
    // milliseconds.
    while (order().status === 'in_progress') await pause(50);
    return describeInteraction(call, id);
  }

  /** The interaction with its steps, the first of which repeats the user's input. */
  async function describeInteraction(call: Call, id: string) {
    const { order, input, makesVideo } = findInteraction(id);
    const { status, error, files: paths } = order();
    const answer = { id, object: 'interaction', status };
    const sent = { type: 'user_input', content: input };
    const [path] = paths;
    // Without a file the work is either unfinished or failed, and only a failure adds `errors`.
    if (!path) return { ...answer, steps: [sent], ...(error && { errors: [{ message: error }] }) };
    const media = makesVideo
      ? { type: 'video', mime_type: 'video/mp4', uri: publish(call, id, path) }
      : { type: 'image', mime_type: 'image/jpeg', data: await readAsJpeg(path) };
    return { ...answer, steps: [sent, { type: 'model_output', content: [media] }] };
  }

  /** Makes a finished clip available as a file. */
  function publish(call: Call, id: string, path: string) {
    // The clip is filed under the interaction's id, once. Replacing the entry at each description
    // would reset `wasSeen` and leave the file in preparation.
    if (!files.has(id)) files.set(id, { path, type: 'video/mp4', wasSeen: false });
    return fileAddress(call, id);
  }

  const readAsJpeg = async (path: string) =>
    (await toJpeg(studio.open(path)!.bytes)).toString('base64');

  return {
    settings: { MORLAVEX_GEMINI_API_URL: '/gemini' },
    areas: [
      {
        routes: {
          'POST /gemini/upload/v1beta/files': beginUpload,
          'POST /gemini/uploads/:id': finishUpload,
          [`GET ${FILES}/:name`]: readFile,
          'GET /gemini/download/:id': download,
          'POST /gemini/v1beta/interactions': interact,
          'GET /gemini/v1beta/interactions/:id': (call) => {
            admit(call);
            return describeInteraction(call, call.params.id ?? '');
          },
          'POST /gemini/v1beta/models/:method': async (call) => {
            admit(call);
            call.notes.body = await readJson(call);
            // The last segment holds both names, as in "gemini-3-flash-preview:generateContent".
            const [model = '', method = ''] = (call.params.method ?? '').split(':');
            return answerTextQuestion(model, method, call.notes.body);
          },
          'GET /gemini/v1beta/models/:model/operations/:id': (call) => {
            admit(call);
            throw new Refusal(404, `Operation ${call.params.id} not found.`);
          },
          'GET /gemini/v1/models': (call) => {
            admit(call);
            return { models: [] };
          },
        },
        wordRefusal: wordGoogleRefusal,
      },
    ],
  };
}

/** The duration from a video's header, or 0 for a picture. */
function secondsOf(bytes: Buffer) {
  // Finds the movie header of an MP4 file. Counted from its name, the time units per second are at
  // byte 16 and the length in those units at byte 20, as in the header's 32-bit form. With 1000
  // units per second, a length of 3500 gives 3.5 seconds, which is too long for a reference.
  const header = bytes.indexOf('mvhd');
  return header < 0 ? 0 : bytes.readUInt32BE(header + 20) / bytes.readUInt32BE(header + 16);
}

/**
 * Translates "512" into the studio's "0.5K". Other sizes, or none, pass unchanged.
 */
const sizeOf = ({ aspect_ratio, image_size }: { aspect_ratio?: string; image_size?: string }) =>
  pictureSize(aspect_ratio, image_size === '512' ? '0.5K' : image_size);
