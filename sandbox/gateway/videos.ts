/*
 * Serves two ways to order clips: video tasks and interactions. Both admit the caller, check the
 * prompt and the order, and hand a job to clips, whose id goes back before the clip is done; the
 * client then asks until it is. Lookups pass the caller's id as the owner. A task's id wraps the
 * clip's id together with a model_id, while an interaction uses the clip's id as it is.
 */
import { Answer, type Area, type Call, type Fields, Refusal } from '../http/call.ts';
import { type Callers, describeRefusal } from './callers.ts';
import type { Clips } from './clips.ts';
import { refuseManagedOrder } from './google-rules.ts';
import { refuseForbiddenWords } from './refused-words.ts';
import type { Size } from './scene.ts';

/** The name of the only deployment. A task is found only by an id that contains it. */
const DEPLOYMENT = 'sandbox-deployment-1';

/** Video tasks, and interactions that produce a clip. */
export function videoRoutes(callers: Callers, clips: Clips): Area {
  async function create(call: Call) {
    const body = await call.json();
    const { model, prompt, seconds = 8, size, image } = body;
    // Admission comes first, so a caller without access gets that answer before any about the
    // prompt.
    const { id: owner } = callers.admit(call, model, prompt);
    if (typeof prompt !== 'string') throw new Refusal(400, 'prompt is required');
    refuseForbiddenWords(prompt);
    refuseManagedOrder('/v1/videos', body);
    const source = (image as Fields | undefined)?.bytesBase64Encoded;
    // A size that isn't like 1280x720 gives NaN or a missing side, which evenSize refuses with
    // 400.
    const [width, height] = String(size ?? '1280x720')
      .split('x')
      .map(Number);
    const id = clips.order({
      owner,
      model: String(model),
      prompt,
      seconds: readSeconds(seconds),
      sources: source ? [String(source)] : [],
      ...evenSize(width, height),
    });
    // The id contains the model's alias. Clients must replace it with the deployment in this
    // header.
    const headers = { 'Content-Type': 'application/json', 'x-litellm-model-id': DEPLOYMENT };
    return new Answer(JSON.stringify({ id: taskId(id, String(model)), status: 'queued' }), headers);
  }

  function find(call: Call) {
    const owner = callers.identify(call).id;
    const { deployment, id } = readTaskId(call.params.id ?? '');
    // An id with another deployment, an unknown id and one of another account's clip give the same
    // 404.
    const clip = deployment === DEPLOYMENT ? clips.look(id, owner) : undefined;
    if (!clip) throw new Refusal(404, `No deployment has the video ${call.params.id}`);
    return { id, clip };
  }

  function content(call: Call) {
    const { id, clip } = find(call);
    if (clip.status !== 'completed') throw new Refusal(400, 'The video is not ready');
    return new Answer(clips.read(id), { 'Content-Type': 'video/mp4' });
  }

  async function interact(call: Call) {
    const body = await call.json();
    const { model, input, response_format, generation_config } = body;
    const parts = Array.isArray(input) ? (input as Fields[]) : [];
    const prompt = parts.find(({ type }) => type === 'text')?.text;
    const { id: owner } = callers.admit(call, model, prompt);
    if (typeof prompt !== 'string') throw new Refusal(400, 'input needs a text part');
    refuseForbiddenWords(prompt);
    refuseManagedOrder('/v1beta/interactions', body);
    // Only the first format counts. With none, the order is for 8 seconds at 1280 by 720.
    const [format = {}] = Array.isArray(response_format) ? (response_format as Fields[]) : [];
    const config = (generation_config as Fields | undefined)?.video_config as Fields | undefined;
    call.notes.task = config?.task;
    // Without an aspect_ratio, sizeOfFormat still gives a wide size; keepsShape tells clips that
    // the client asked for no shape.
    const id = clips.order({
      owner,
      model: String(model),
      prompt,
      seconds: readSeconds(format.duration ?? 8),
      sources: parts.filter(({ data }) => typeof data === 'string').map(({ data }) => String(data)),
      keepsShape: format.aspect_ratio === undefined,
      ...sizeOfFormat(format),
    });
    return { id, object: 'interaction', status: 'in_progress', steps: [] };
  }

  function interaction(call: Call) {
    const id = call.params.id ?? '';
    const clip = clips.look(id, callers.identify(call).id);
    if (!clip) throw new Refusal(404, `Interaction ${id} not found`);
    const { status, model } = clip;
    const answer = { id, object: 'interaction', model, status };
    if (status === 'failed') return { ...answer, error: { message: clip.error } };
    if (status === 'in_progress') return { ...answer, steps: [] };
    // The clip is read only after the other two states have been answered, and goes into the JSON
    // whole, as base64.
    const data = clips.read(id).toString('base64');
    const content = [{ type: 'video', mime_type: 'video/mp4', data }];
    return { ...answer, steps: [{ type: 'model_output', content }] };
  }

  return {
    routes: {
      'POST /v1/videos': create,
      'GET /v1/videos/:id': (call) => {
        const { clip } = find(call);
        const error = clip.status === 'failed' ? { message: clip.error } : null;
        return { id: call.params.id, model: clip.model, status: clip.status, error };
      },
      'GET /v1/videos/:id/content': content,
      'POST /v1beta/interactions': interact,
      'GET /v1beta/interactions/:id': interaction,
    },
    wordRefusal: describeRefusal,
  };
}

const taskId = (id: string, model: string) =>
  `video_${btoa(`litellm:custom_llm_provider:vertex_ai;model_id:${model};video_id:${id}`)}`;

function readTaskId(taskId: string) {
  const text = Buffer.from(taskId.replace(/^video_/, ''), 'base64').toString('latin1');
  // A text without this form gives no match, so the deployment is undefined and find answers 404.
  // Decoding base64 with Buffer doesn't throw on odd characters, so a malformed id gets here too.
  const [, deployment, id = ''] = /;model_id:([^;]*);video_id:([\w-]+)$/.exec(text) ?? [];
  return { deployment, id };
}

/** Reads a duration like 8, "8" or "8s". */
function readSeconds(value: unknown) {
  // parseFloat stops at the first letter, so 8s gives 8. The negated test also catches NaN, which
  // a test for below 1 or above 60 would let through.
  const seconds = Number.parseFloat(String(value));
  if (!(seconds >= 1 && seconds <= 60)) throw new Refusal(400, `Unsupported duration ${value}`);
  return seconds;
}

const SHORT_SIDES: Record<string, number> = { '360p': 360, '720p': 720, '1080p': 1080, '4k': 2160 };

function sizeOfFormat({ resolution, aspect_ratio }: Fields): Size {
  // An unknown or absent resolution counts as 720p. 360p gives sides of 360 and 640, upright only
  // for 9:16.
  const short = SHORT_SIDES[String(resolution)] ?? 720;
  const long = (short * 16) / 9;
  return aspect_ratio === '9:16' ? evenSize(short, long) : evenSize(long, short);
}

/** A size with even sides, as the video encoder requires. */
function evenSize(width = 0, height = 0): Size {
  // A missing side counts as 0 and NaN fails each comparison, so both are refused. Odd sides
  // become even: 855 gives 856.
  if (!(width >= 16 && height >= 16)) throw new Refusal(400, 'Unsupported size');
  return { width: Math.round(width / 2) * 2, height: Math.round(height / 2) * 2 };
}
