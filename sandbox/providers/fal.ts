/*
 * Plays fal's queue, file storage and account routes from memory, with the studio producing the
 * media. Submitting checks the input, starts the work and stores a function that reads its state
 * under a random id. Status and result requests call that function anew, so progress is seen only
 * by polling. Large files arrive as numbered parts, which are collected until a closing request
 * joins them and gives them to the studio.
 */
import { randomUUID } from 'node:crypto';
import { type Call, type Fields, Refusal } from '../http/call.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import {
  addressOf,
  clipSize,
  type MediaStudio,
  pictureSize,
  type ReadOrderState,
  shapeOf,
} from './studio.ts';

interface Task {
  endpoint: string;
  order: ReadOrderState;
  /** Whether the status was requested before. The first request always reports a waiting task. */
  wasSeen: boolean;
}

/** A failed request has the status "completed" with this error. */
const FAILED = { error: 'The request failed', error_type: 'runner_error' };

/**
 * Named sizes as ratios. A value that isn't listed goes to the studio as it was given.
 */
const IMAGE_SIZES: Record<string, string> = {
  landscape_16_9: '16:9',
  landscape_4_3: '4:3',
  portrait_16_9: '9:16',
  portrait_4_3: '3:4',
};

/**
 * Index 0 gives "3" and index 12 gives "15". The values are texts, so the number 5 is refused.
 */
const DURATIONS_OF_KLING = Array.from({ length: 13 }, (_, index) => `${index + 3}`);

/** The accepted values of some endpoints, as in fal's client library. All matching lines count. */
const ACCEPTED: [endpoint: RegExp, values: Record<string, readonly unknown[]>][] = [
  [/^fal-ai\/veo3\.1/, { duration: ['4s', '6s', '8s'], resolution: ['720p', '1080p', '4k'] }],
  [/^fal-ai\/veo3\.1.*\/reference-to-video$/, { duration: ['8s'] }],
  [/^fal-ai\/kling-video\/v3/, { duration: DURATIONS_OF_KLING }],
  [/^fal-ai\/nano-banana-pro/, { resolution: ['1K', '2K', '4K'] }],
  [/^fal-ai\/nano-banana-2/, { resolution: ['0.5K', '1K', '2K', '4K'] }],
];

/** Refuses values that an endpoint doesn't take. fal ignores fields that it doesn't know. */
function refuseValues(endpoint: string, input: Fields) {
  // Goes through all lines without stopping at the first match. A duration of "4s" for
  // "fal-ai/veo3.1/reference-to-video" passes the first line and is refused by the second.
  for (const [name, accepted] of ACCEPTED) {
    if (!name.test(endpoint)) continue;
    for (const [field, values] of Object.entries(accepted)) {
      // A missing field is fine, as only fields that were sent are compared.
      if (field in input && !values.includes(input[field])) {
        throw new Refusal(422, `${field} must be one of ${values.join(', ')}`);
      }
    }
  }
}

/** Refuses an edit or extension that contradicts its source, as Seedance 2.5 does. */
function refuseChange({ task, aspect_ratio, duration, video_urls }: Fields) {
  if (task === undefined) return;
  // The first broken rule gives the reason, and false means that none is broken. An extension may
  // have any duration, since the last test concerns editing alone.
  const reason = !['editing', 'extension'].includes(`${task}`)
    ? 'Unknown task'
    : !Array.isArray(video_urls) || video_urls.length === 0
      ? 'video_urls is missing'
      : aspect_ratio !== 'auto'
        ? 'aspect_ratio must be auto'
        : task === 'editing' && duration !== 'auto' && 'duration must be auto';
  if (reason) throw new Refusal(422, reason);
}

/** fal's queue, file storage and account interface. */
export function standInForFal(studio: MediaStudio): ProviderStandIn {
  const tasks = new Map<string, Task>();
  // Parts of files by file name, until `joinParts` removes them.
  const unfinished = new Map<string, Buffer[]>();

  function admit(call: Call) {
    if (!/^Key \S+$/.test(call.header('authorization'))) {
      throw new Refusal(401, 'Cannot access application: authentication is required');
    }
  }

  async function order(endpoint: string, input: Fields) {
    const { aspect_ratio, image_size, resolution, num_images, duration } = input;
    const caption = { model: endpoint, prompt: String(input.prompt ?? '') };
    const sources = studio.sourcesIn(input);
    // `aspect_ratio` goes before `image_size`: "portrait_4_3" alone gives "3:4", but together with
    // an `aspect_ratio` it is ignored.
    const asked = aspect_ratio ?? IMAGE_SIZES[String(image_size)] ?? image_size;
    // Where nobody asks for a shape, the result has that of the first picture.
    const isOpen = asked === undefined || String(asked).startsWith('auto');
    const ratio = isOpen && sources[0] ? await shapeOf(sources[0]) : asked;
    // The presence of `num_images` is what tells a picture order from a clip order.
    if (num_images === undefined) {
      // "8s" gives 8. A missing duration or "auto" is no number and gives 5.
      const seconds = Number.parseFloat(String(duration)) || 5;
      return studio.film(caption, clipSize(ratio, resolution), seconds, sources);
    }
    return studio.paint(caption, pictureSize(ratio, resolution), Number(num_images), sources);
  }

  async function submit(call: Call) {
    admit(call);
    const endpoint = call.params.endpoint ?? '';
    const input = await call.json();
    // Noted before the checks, so tests can also see the input of refused orders.
    Object.assign(call.notes, { endpoint, input });
    refuseValues(endpoint, input);
    refuseChange(input);
    const id = randomUUID();
    // The order is awaited before the task is stored, so one that fails to start leaves no task
    // behind.
    tasks.set(id, { endpoint, order: await order(endpoint, input), wasSeen: false });
    return { status: 'IN_QUEUE', request_id: id, queue_position: 0 };
  }

  /** Finds a task by its id and the first two parts of its endpoint. */
  function find(call: Call) {
    admit(call);
    const { owner, app, id = '' } = call.params;
    const task = tasks.get(id);
    // The closing slashes make whole parts match: "fal-ai/veo3" doesn't find a task of
    // "fal-ai/veo3.1". An unknown id gives "undefined/", which is too short to match.
    if (!`${task?.endpoint}/`.startsWith(`${owner}/${app}/`)) {
      throw new Refusal(404, 'Request not found');
    }
    // The test above has already refused a missing task.
    return task!;
  }

  function status(call: Call) {
    const task = find(call);
    const { status } = task.order();
    // A failed task counts as completed too and differs only by the added error fields.
    const state = status === 'in_progress' ? 'IN_PROGRESS' : 'COMPLETED';
    const answer = {
      request_id: call.params.id,
      status: task.wasSeen ? state : 'IN_QUEUE',
      ...(task.wasSeen && status === 'failed' && FAILED),
    };
    // Changed after the answer is built. The first request therefore reads IN_QUEUE even if the
    // work is done, and the second shows the real state.
    task.wasSeen = true;
    return answer;
  }

  function result(call: Call) {
    const { endpoint, order } = find(call);
    const { status, error, files } = order();
    if (status === 'in_progress') throw new Refusal(400, 'Request is still in progress');
    if (status === 'failed') throw new Refusal(500, error ?? FAILED.error, FAILED);
    const media = files.map((path) => ({ url: addressOf(call, path) }));
    // The extension of the first file decides the shape of the answer. Without files this is an
    // empty list of images.
    if (!files[0]?.endsWith('.mp4')) return { images: media };
    const draft = endpoint.endsWith('/draft') && {
      draft_cache: { url: addressOf(call, `/files/draft-${call.params.id}`) },
    };
    return { video: media[0], ...draft };
  }

  async function beginUpload(call: Call) {
    admit(call);
    const { content_type } = await call.json();
    // One address serves for the upload and for later use. Parts go below it, as `/files/:name/1`,
    // followed by `/files/:name/complete`.
    const url = addressOf(call, `/files/${randomUUID()}`);
    call.notes.type = content_type;
    return { upload_url: url, file_url: url };
  }

  /** Stores one part of a large file. */
  async function keepPart(call: Call) {
    const { name = '', part } = call.params;
    const parts = unfinished.get(name) ?? [];
    // Registered before the body is awaited, so that parts arriving at the same time share one
    // array instead of replacing each other's.
    unfinished.set(name, parts);
    // Part numbers begin at 1. Part 2 goes to index 1 whenever it arrives, so the order of arrival
    // doesn't matter.
    parts[Number(part) - 1] = await call.bytes();
    return { partNumber: Number(part), etag: `part-${part}` };
  }

  function joinParts(call: Call) {
    const { name = '' } = call.params;
    const bytes = Buffer.concat(unfinished.get(name) ?? []);
    unfinished.delete(name);
    call.notes.size = bytes.length;
    studio.keep(bytes, 'application/octet-stream', name);
    return {};
  }

  const requests = '/fal/queue/:owner/:app/requests/:id';
  return {
    settings: {
      MORLAVEX_FAL_QUEUE_URL: '/fal/queue',
      MORLAVEX_FAL_REST_URL: '/fal/rest',
      MORLAVEX_FAL_API_URL: '/fal/api',
    },
    areas: [
      {
        routes: {
          [`GET ${requests}/status`]: status,
          [`GET ${requests}`]: result,
          [`PUT ${requests}/cancel`]: (call) => {
            const task = find(call);
            if (task.order().status !== 'in_progress') throw new Refusal(400, 'ALREADY_COMPLETED');
            // Once the task is removed, further requests for its status or result get a 404.
            tasks.delete(call.params.id ?? '');
            return { status: 'CANCELLATION_REQUESTED' };
          },
          'POST /fal/queue/*endpoint': submit,
          'POST /fal/rest/storage/upload/initiate': beginUpload,
          'POST /fal/rest/storage/upload/initiate-multipart': beginUpload,
          'PUT /files/:name/:part': keepPart,
          'POST /files/:name/complete': joinParts,
        },
        // These routes put the message in `detail`, while the account routes below nest it in
        // `error`.
        wordRefusal: ({ message, fields }) => ({ detail: message, ...fields }),
      },
      {
        routes: {
          'GET /fal/api/v1/models': (call) => {
            admit(call);
            return { models: [], has_more: false };
          },
          'GET /fal/api/v1/account/billing': (call) => {
            admit(call);
            return { username: 'sandbox', credits: { current_balance: 24.5, currency: 'USD' } };
          },
        },
        wordRefusal: ({ message, fields }) => ({ error: { message, ...fields } }),
      },
    ],
  };
}
