/*
 * Answers OpenAI's image requests by drawing the pictures within the request and returning them as
 * base64, so no state is kept between calls. Generations arrive as JSON and edits as a form, and
 * both are brought to the same set of fields for paint, which checks them and draws. Each route
 * checks for a bearer before it reads the body.
 */
import { drawPicture } from '../gateway/pictures.ts';
import { type Call, type Fields, Refusal } from '../http/call.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import { isFilled, isWholeBetween, refuseUnknownFields } from './strict.ts';

/** In a form, numbers are sent as text. */
const isCount = (value: unknown) => isWholeBetween(1, 10)(Number(value));
/**
 * Serves JSON and forms alike, so the checks must also accept numbers given as text.
 */
const FIELDS = {
  model: ['gpt-image-2', 'gpt-image-1.5'],
  prompt: isFilled,
  n: isCount,
  size: (value: unknown) => value === 'auto' || /^\d+x\d+$/.test(String(value)),
  quality: ['auto', 'low', 'medium', 'high'],
  background: ['auto', 'transparent', 'opaque'],
  output_format: ['png', 'jpeg', 'webp'],
};

/** OpenAI's image requests, and its list of models, which serves to check a key. */
export function standInForOpenAI(): ProviderStandIn {
  function admit(call: Call) {
    if (!call.bearer) throw new Refusal(401, "You didn't provide an API key.");
  }

  async function paint(fields: Fields, sources: Buffer[] = []) {
    const { model, prompt, size, background } = fields;
    // Comes before the field rules so that a missing or empty prompt gets its own message.
    if (!prompt) throw new Refusal(400, "Missing required parameter: 'prompt'.");
    refuseUnknownFields(fields, FIELDS, (field, isKnown) =>
      isKnown ? `Invalid value: '${field}'.` : `Unknown parameter: '${field}'.`,
    );
    if (model === 'gpt-image-2' && background === 'transparent') {
      throw new Refusal(400, 'Transparent background is not supported for this model.');
    }
    const count = Number(fields.n ?? 1);
    const caption = { model: String(model), prompt: String(prompt) };
    // "1536x1024" gives 1536 and 1024. "auto" or a missing size gives NaN and no height, so the
    // square of 1024 is used, as it is when a side is 0.
    const [width, height] = String(size).split('x').map(Number);
    const chosen = width && height ? { width, height } : { width: 1024, height: 1024 };
    const draw = () => drawPicture(chosen, caption, sources);
    // Draws all pictures at the same time. If one fails, the whole request fails.
    const pictures = await Promise.all(Array.from({ length: count }, draw));
    return { data: pictures.map((bytes) => ({ b64_json: bytes.toString('base64') })) };
  }

  async function generate(call: Call) {
    admit(call);
    const fields = await call.json();
    call.notes.fields = fields;
    return paint(fields);
  }

  async function edit(call: Call) {
    admit(call);
    const form = await call.multipart();
    const entries = [...form.entries()];
    // Takes files under any field name and keeps their order. The name only goes into the notes.
    const files = entries.flatMap(([name, value]) =>
      value instanceof File ? [{ name, value }] : [],
    );
    // Leaves out the files, which the field rules would refuse as unknown. If a text field is
    // repeated, the last value counts.
    const fields = Object.fromEntries(entries.filter(([, value]) => typeof value === 'string'));
    call.notes.fields = fields;
    call.notes.files = files.map(({ name, value }) => [name, value.name, value.type]);
    if (files.length === 0) throw new Refusal(400, "Missing required parameter: 'image'.");
    const sources = files.map(async ({ value }) => Buffer.from(await value.arrayBuffer()));
    return paint(fields, await Promise.all(sources));
  }

  return {
    settings: { MORLAVEX_OPENAI_API_URL: '/openai/v1' },
    areas: [
      {
        routes: {
          'POST /openai/v1/images/generations': generate,
          'POST /openai/v1/images/edits': edit,
          'GET /openai/v1/models': (call) => {
            admit(call);
            return { object: 'list', data: [] };
          },
        },
        // The fields of a refusal come last, so they can replace the null in param or code.
        wordRefusal: ({ message, fields }) => ({
          error: { message, type: 'invalid_request_error', param: null, code: null, ...fields },
        }),
      },
    ],
  };
}
