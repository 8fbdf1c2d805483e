/*
 * Answers the one address to which picture and film tasks are posted, and leaves the drawing to
 * the shared studio. `serve` branches on the task type: some types are answered at once,
 * `getResponse` goes to `look`, and the rest go to `begin`, which checks the fields and starts an
 * order. Orders are kept by the client's own taskUUID, so a client posts a task first and then
 * polls with the same UUID until the files are there. Orders and drafts live in memory, one set
 * for each call of `standInForRunware`.
 */
import { type Call, type Fields, Refusal } from '../http/call.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import {
  isFlag,
  isObject,
  isText,
  isWholeBetween,
  pictureIn,
  refuseUnknownFields,
} from './strict.ts';
import { addressOf, type MediaStudio, type ReadOrderState } from './studio.ts';

const isUuid = (value: unknown) => /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/.test(`${value}`);
const isModel = (value: unknown) => /^[a-z]+:[\w.-]+@[\w.-]+$/.test(`${value}`);

/**
 * Rules are applied to the fields that a task has, so a missing field passes. A list holds the
 * accepted values.
 */
const COMMON = {
  taskType: isText,
  taskUUID: isUuid,
  model: isModel,
  positivePrompt: isText,
  width: isWholeBetween(256, 8192),
  height: isWholeBetween(256, 8192),
  inputs: isObject,
  settings: isObject,
  deliveryMethod: ['async'],
  outputType: ['URL'],
  includeCost: isFlag,
};
const FIELDS: Record<string, Parameters<typeof refuseUnknownFields>[1]> = {
  imageInference: { ...COMMON, numberResults: isWholeBetween(1, 20), outputFormat: ['PNG'] },
  videoInference: {
    ...COMMON,
    outputFormat: ['MP4'],
    duration: (value) => value === 'auto' || isWholeBetween(1, 30)(value),
    resolution: ['360p', '480p', '720p', '768p', '1080p', '2k', '4k', '4K'],
  },
};

const sayWhy = (field: string, isKnown: boolean) =>
  isKnown ? `Invalid value for '${field}' parameter.` : `Unsupported use of '${field}' parameter.`;

/** Runware's interface, in which all requests go to one address and name their task type. */
export function standInForRunware(studio: MediaStudio): ProviderStandIn {
  const orders = new Map<string, ReadOrderState>();
  /** The tasks of finished drafts, by the draft's name, from which final videos are made. */
  const drafts = new Map<string, Fields>();

  async function serve(call: Call) {
    if (!call.bearer) throw new Refusal(401, 'Invalid API key.', { code: 'invalidApiKey' });
    const [task] = JSON.parse(`${await call.bytes()}`) as Fields[];
    const { taskType, taskUUID } = task!;
    call.notes.task = task;
    if (taskType === 'ping') return { data: [{ taskType, pong: true }] };
    if (taskType === 'accountManagement') {
      const balance = { amount: 12.5, freeBalance: 0, currency: 'USD' };
      return { data: [{ taskType, taskUUID, balance }] };
    }
    const id = String(taskUUID);
    if (taskType === 'getResponse') return { data: look(call, id) };
    // `getResponse` is handled above because it repeats the UUID of a known task. `begin` stores
    // the order as its last step, so a refused task leaves its UUID free for another try.
    if (orders.has(id)) throw refuse('conflictTaskUUID', 'This task is known already.', id);
    begin(task!, id);
    return { data: [{ taskType, taskUUID }] };
  }

  function begin(task: Fields, id: string) {
    const rules = FIELDS[String(task.taskType)];
    if (!rules) throw refuse('invalidTaskType', `Unknown task type: ${task.taskType}`, id);
    refuseUnknownFields(task, rules, sayWhy);
    if (task.resolution && task.width) {
      throw refuse('conflictingParameters', 'Give either a resolution or a size.', id);
    }
    const { draftCache } = (task.inputs ?? {}) as Fields;
    const draft = drafts.get(String(draftCache));
    // The prompt of a final film comes from the stored draft, so a task that brings its own prompt
    // or a duration is refused, as is a draft name that is not in `drafts`.
    if (draftCache && (!draft || task.positivePrompt !== undefined || task.duration)) {
      throw refuse('invalidDraftCache', 'A final film takes its draft and nothing else.', id);
    }
    if ((task.settings as Fields | undefined)?.draft) drafts.set(draftOf(id), task);
    const size = { width: Number(task.width ?? 640), height: Number(task.height ?? 360) };
    const { positivePrompt: prompt } = draft ?? task;
    const caption = { model: String(task.model), prompt: String(prompt) };
    const sources = picturesIn(task.inputs);
    // A duration of 'auto', or none at all, turns into NaN, so such a film lasts 5 seconds; 8
    // stays 8.
    const order =
      task.taskType === 'imageInference'
        ? studio.paint(caption, size, Number(task.numberResults), sources)
        : studio.film(caption, size, Number(task.duration) || 5, sources);
    orders.set(id, order);
  }

  function look(call: Call, id: string) {
    const order = orders.get(id);
    if (!order) throw refuse('taskNotFound', 'No task has this taskUUID.', id);
    const { status, error, files } = order();
    if (status === 'failed') return [{ taskUUID: id, status: 'error', error: { message: error } }];
    if (status === 'in_progress') return [{ taskUUID: id, status: 'processing' }];
    // An order for 4 pictures gives 4 entries with the same taskUUID.
    return files.map((path) => {
      const url = addressOf(call, path);
      const result = path.endsWith('.mp4') ? { videoURL: url } : { imageURL: url };
      // A task ordered as a draft gets its draft name here, which the client sends back as
      // `inputs.draftCache`. For other tasks this is false, and the spread below adds nothing.
      const outputs = drafts.has(draftOf(id)) && [{ draftCache: draftOf(id) }];
      return {
        taskUUID: id,
        status: 'success',
        cost: 0.02,
        ...result,
        ...(outputs && { outputs }),
      };
    });
  }

  return {
    settings: { MORLAVEX_RUNWARE_API_URL: '/runware/v1' },
    areas: [
      {
        routes: { 'POST /runware/v1': serve },
        wordRefusal: ({ message, fields }) => ({ errors: [{ message, ...fields }] }),
      },
    ],
  };
}

const draftOf = (id: string) => `draft-${id}`;

const refuse = (code: string, message: string, taskUUID: string) =>
  new Refusal(400, message, { code, taskUUID });

/** All pictures in the fields of a task, at any depth. */
function picturesIn(value: unknown): Buffer[] {
  if (isObject(value)) return Object.values(value as Fields).flatMap(picturesIn);
  // `flat` removes the empty array that stands for "no picture" but leaves a Buffer whole, as a
  // Buffer is not an array.
  return [pictureIn(value) ?? []].flat();
}
