/*
 * Checks interaction requests against the limits of Google's models and throws a `Refusal` with
 * status 400 or 404 at the first fault. A strict schema tests the form first, then the model is
 * looked up, and only then are the rules that depend on the model or on several fields tested.
 * `readInlineInteraction` rewrites a Vertex order into the same form and sends it through the same
 * checks with its own table of models. `wordGoogleRefusal` turns a refusal into the body of the
 * answer.
 */
import { z } from 'zod';
import { type Fields, Refusal } from '../http/call.ts';

/**
 * A status that isn't listed here is reported as `UNKNOWN`, for example 500.
 */
const STATES: Record<number, string> = {
  400: 'INVALID_ARGUMENT',
  403: 'PERMISSION_DENIED',
  404: 'NOT_FOUND',
  429: 'RESOURCE_EXHAUSTED',
  503: 'UNAVAILABLE',
};

/** An error in the form of Google's services. */
export const wordGoogleRefusal = ({ status: code, message }: Refusal) => ({
  error: { code, message, status: STATES[code] ?? 'UNKNOWN' },
});

const text = z.string().min(1);
/**
 * Takes the allowed values as one text separated by spaces, so a value can't contain a space
 * itself.
 */
const list = (values: string) => z.enum(values.split(' '));

/**
 * The `type` picks the one shape that applies. Pictures are accepted only as base64 data and clips
 * only as an address, which is why `readInlineInteraction` has to convert its clips.
 */
const part = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('text'), text: z.string() }),
  z.strictObject({
    type: z.literal('image'),
    data: z.base64().min(1),
    mime_type: list('image/png image/jpeg image/webp image/heic image/heif image/gif'),
  }),
  z.strictObject({
    type: z.literal('video'),
    uri: z.url(),
    mime_type: list('video/mp4 video/mpeg video/mov video/quicktime video/avi video/webm'),
  }),
]);

const imageFormat = z.strictObject({
  type: z.literal('image'),
  mime_type: list('image/jpeg image/png').optional(),
  image_size: list('512 1K 2K 4K').optional(),
  aspect_ratio: list('1:1 1:4 1:8 2:3 3:2 3:4 4:1 4:3 4:5 5:4 8:1 9:16 16:9 21:9').optional(),
});

/**
 * The duration is a text with a unit: "3s" and "15s" pass, while "2s", "16s" and a bare "8" are
 * refused.
 */
const videoFormat = z.strictObject({
  type: z.literal('video'),
  delivery: list('inline uri').optional(),
  resolution: list('360p 720p 1080p 4k').optional(),
  aspect_ratio: list('16:9 9:16').optional(),
  duration: z
    .string()
    .regex(/^\d+s$/)
    .refine((value) => Number.parseInt(value, 10) >= 3 && Number.parseInt(value, 10) <= 15)
    .optional(),
});

/**
 * Strict objects refuse every field not named here, at each level. Callers with additional fields
 * must remove them first, as is done with `background` and `store`.
 */
const interaction = z.strictObject({
  model: text,
  input: z.union([text, z.array(part).min(1)]),
  response_format: z.discriminatedUnion('type', [imageFormat, videoFormat]),
  generation_config: z
    .strictObject({
      thinking_level: list('minimal low medium high').optional(),
      video_config: z
        .strictObject({ task: list('text_to_video image_to_video reference_to_video edit extend') })
        .optional(),
    })
    .optional(),
  tools: z.array(z.strictObject({ type: z.literal('google_search') })).optional(),
  previous_interaction_id: text.optional(),
});

export type Part = z.infer<typeof part>;

/**
 * What one model can do. `images` and `videos` are the largest numbers of inputs. A missing
 * `abilities` means none, and an image model without `sizes` would refuse every size.
 */
export interface Model {
  makes: 'image' | 'video';
  images: number;
  videos: number;
  sizes?: string[];
  abilities?: string[];
}

/** The output and the accepted input of each model. */
const MODELS = new Map<string, Model>([
  [
    'gemini-3-pro-image',
    { makes: 'image', images: 14, videos: 0, sizes: ['1K', '2K', '4K'], abilities: ['search'] },
  ],
  [
    'gemini-3.1-flash-image',
    {
      makes: 'image',
      images: 14,
      videos: 0,
      sizes: ['512', '1K', '2K', '4K'],
      abilities: ['search', 'thinking'],
    },
  ],
  [
    'gemini-3.1-flash-lite-image',
    { makes: 'image', images: 14, videos: 0, sizes: ['1K'], abilities: ['thinking'] },
  ],
  // The provider runs version 1.2 for this name.
  ['gemini-omni-1.1-flash', { makes: 'video', images: 6, videos: 3 }],
]);

/** Reads an interaction request and refuses unknown fields and values, as Google does. */
export function readInteractionOrder(body: unknown, models = MODELS) {
  const { success, data, error } = interaction.safeParse(body);
  // Only the first issue is reported, even if several fields are wrong.
  if (!success) throw refuse(describe(error.issues[0]!));
  const { model, response_format: format, generation_config: config, tools } = data;
  const known = models.get(model);
  if (!known) throw modelNotFound(model, 'createInteraction');

  // A plain text becomes a single text part, so the counts below and the caller deal with one form
  // only.
  const parts: Part[] =
    typeof data.input === 'string' ? [{ type: 'text', text: data.input }] : data.input;
  const countOf = (type: Part['type']) => parts.filter((one) => one.type === type).length;
  const [images, videos] = [countOf('image'), countOf('video')];
  const task = config?.video_config?.task;
  const goesOn = data.previous_interaction_id !== undefined;
  const has = (ability: string) => known.abilities?.includes(ability);

  // Each entry is a message or a falsy value, and the first message wins, so the order of the
  // entries decides which of several faults is named. For example, 2K from
  // `gemini-3.1-flash-lite-image` fails at the size, and a missing size counts as 1K. An edit or
  // extension needs exactly one video, and `image_to_video` takes one or two images.
  const fault = [
    format.type !== known.makes && `${model} does not support ${format.type} output.`,
    images > known.images && `At most ${known.images} images are supported.`,
    videos > known.videos && `At most ${known.videos} videos are supported.`,
    config?.thinking_level && !has('thinking') && `${model} does not support thinking levels.`,
    tools && !has('search') && `${model} does not support search.`,
    format.type === 'image' &&
      !known.sizes?.includes(format.image_size ?? '1K') &&
      `${model} does not support this image size.`,
    task && goesOn && 'video_config.task cannot be used with previous_interaction_id.',
    task === 'edit' && format.type === 'video' && format.duration && 'An edit takes no duration.',
    (task === 'edit' || task === 'extend') && videos !== 1 && `${task} needs one video.`,
    task === 'image_to_video' && images !== 1 && images !== 2 && `${task} needs an image.`,
    task === 'text_to_video' && images + videos > 0 && `${task} takes no media.`,
  ].find(Boolean);
  if (fault) throw refuse(String(fault));
  return { ...data, parts };
}

/**
 * The same for an order to Vertex AI, which holds its clips as data, and whose result comes in the
 * answer.
 */
export function readInlineInteraction(
  { response_format: formats, input, background: _, ...body }: Fields,
  models: typeof MODELS,
) {
  // Here the format comes in an array, of which the first entry is checked.
  const [format] = formats as Fields[];
  // Clips are sent as addresses to the Gemini interface, whose rules are reused.
  const told = (input as Fields[]).map(({ data, ...part }) => ({
    ...part,
    ...(data !== undefined && (part.type === 'video' ? { uri: 'https://inline.test' } : { data })),
  }));
  // Called for its refusals alone; the converted order is dropped.
  readInteractionOrder({ ...body, input: told, response_format: format }, models);
  // Checked last, so other faults are named first. A missing `delivery` is refused like "uri",
  // since no place for storing the clip is accepted.
  if (format?.delivery !== 'inline') throw refuse('gcs_uri is required.');
}

const refuse = (message: string) => new Refusal(400, message);

export const modelNotFound = (model: string, method: string) =>
  new Refusal(
    404,
    `models/${model} is not found for API version v1beta, or is not supported for ${method}. Call ListModels to see the list of available models and their supported methods.`,
  );

/**
 * Words a schema issue. For an unknown field the path names the object around it, so `foo` inside
 * `generation_config` gives: Unknown name "foo" at 'generation_config'. At the top level the path
 * is empty and the place is left out.
 */
function describe(issue: z.core.$ZodIssue): string {
  const path = issue.path.join('.');
  if (issue.code === 'unrecognized_keys') {
    const place = path && ` at '${path}'`;
    return `Invalid JSON payload received. Unknown name "${issue.keys[0]}"${place}: Cannot find field.`;
  }
  return `Invalid value at '${path}': ${issue.message}`;
}
