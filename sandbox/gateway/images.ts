/*
 * Answers requests for new and edited pictures with drawn ones, sent as base64. Both routes admit
 * the caller first and refuse forbidden words before anything is drawn. New pictures get their
 * size from a ratio and a resolution, while edits start from the uploaded files, and the model's
 * name selects a special operation or an ordinary drawing. Faults are thrown as `Refusal`, which
 * `describeRefusal` puts into words for the area.
 */
import { hash } from 'node:crypto';
import { type Area, type Call, Refusal } from '../http/call.ts';
import { type Callers, describeRefusal } from './callers.ts';
import { refuseManagedOrder } from './google-rules.ts';
import { drawPicture, enlarge, extendToRatio, removeBackground, sizeOf } from './pictures.ts';
import { refuseForbiddenWords } from './refused-words.ts';
import type { Size } from './scene.ts';

const SIDE_OF_RESOLUTION: Record<string, number> = {
  '512': 512,
  '1K': 1024,
  '2K': 2048,
  '4K': 4096,
};

/** OpenAI's image requests, with the fields that the gateway adds. */
export function imageRoutes(callers: Callers): Area {
  async function generate(call: Call) {
    const body = await call.json();
    const { model, prompt, n = 1, aspect_ratio, image_size } = body;
    callers.admit(call, model, prompt);
    if (typeof prompt !== 'string' || !prompt.trim()) throw new Refusal(400, 'prompt is required');
    refuseForbiddenWords(prompt);
    refuseManagedOrder('/v1/images/generations', body);
    // Case doesn't matter, so "2k" gives 2048. An unknown resolution falls back to 1024.
    const side = SIDE_OF_RESOLUTION[String(image_size ?? '1K').toUpperCase()] ?? 1024;
    const size = sizeFor(ratioOf(aspect_ratio), side);
    // `drawPicture` counts its takes before it first waits, so several pictures of one order get
    // different takes although they are drawn together.
    const pictures = Array.from({ length: Number(n) }, () =>
      drawPicture(size, { model: String(model), prompt }),
    );
    return answer(await Promise.all(pictures));
  }

  async function edit(call: Call) {
    const form = await call.multipart();
    const field = (name: string) => String(form.get(name) ?? '');
    const [model, prompt] = [field('model'), field('prompt')];
    callers.admit(call, model, prompt);
    refuseForbiddenWords(prompt);
    // Clients may name the field either way. Files under `image` come first, and the first of all
    // is the one that the special models work on.
    const files = [...form.getAll('image'), ...form.getAll('image[]')];
    const sources = await Promise.all(files.map(readPicture));
    // Notes a hash of each source in the order of the files, even if the list is empty and the
    // request is refused next.
    call.notes.pictures = sources.map((bytes) => hash('sha256', bytes));
    const [first] = sources;
    if (!first) throw new Refusal(400, 'image is required');

    switch (model) {
      case 'fal-remove-background':
        return answer([await removeBackground(first)]);
      case 'fal-upscale-crisp':
        return answer([await enlarge(first)]);
      case 'fal-outpaint-bria':
        return answer([await extendToRatio(first, ratioToExtendTo(form))]);
      default: {
        // An empty size or one such as "auto" yields no two numbers, and then the first source's
        // size is used.
        const [width, height] = field('size').split('x').map(Number);
        const size = width && height ? { width, height } : await sizeOf(first);
        return answer([await drawPicture(size, { model, prompt }, sources)]);
      }
    }
  }

  return {
    routes: { 'POST /v1/images/generations': generate, 'POST /v1/images/edits': edit },
    wordRefusal: describeRefusal,
  };
}

const answer = (pictures: readonly Buffer[]) => ({
  id: `img-${Date.now().toString(36)}`,
  created: Math.floor(Date.now() / 1000),
  data: pictures.map((picture) => ({ b64_json: picture.toString('base64') })),
});

async function readPicture(file: File | string) {
  // A text in place of a file becomes an empty buffer, which `sizeOf` can't read, so it gets the
  // same refusal as a broken picture.
  const bytes = file instanceof File ? Buffer.from(await file.arrayBuffer()) : Buffer.alloc(0);
  await sizeOf(bytes).catch(() => {
    throw new Refusal(400, 'image is not a picture');
  });
  return bytes;
}

/**
 * Tests the form strictly, because `ratioOf` would quietly turn a malformed ratio into a square.
 */
function ratioToExtendTo(form: FormData) {
  const ratio = String(form.get('target_aspect_ratio') ?? '');
  if (/^[1-9]\d*:[1-9]\d*$/.test(ratio)) return ratioOf(ratio);
  throw new Refusal(400, 'target_aspect_ratio must be a ratio such as 16:9');
}

/**
 * "16:9" gives about 1.78; a missing, zero or unreadable part gives 1.
 */
function ratioOf(text: unknown) {
  const [width, height] = String(text ?? '')
    .split(':')
    .map(Number);
  return width && height ? width / height : 1;
}

/** The size with the given shape and about as many pixels as a square with this side. */
function sizeFor(ratio: number, side: number): Size {
  // Sides are multiples of 16 and at least 16. With 16:9 and side 1024, 1365 becomes 1360 and the
  // height is 768.
  const rounded = (length: number) => Math.max(16, Math.round(length / 16) * 16);
  return { width: rounded(side * Math.sqrt(ratio)), height: rounded(side / Math.sqrt(ratio)) };
}
