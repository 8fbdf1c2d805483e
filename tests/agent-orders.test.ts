/*
 * Draws random orders for the served models and passes each through checkParameters. A refusal has
 * to carry a message that reads as a sentence. An accepted order goes through buildRequest to
 * captureOrder, and what is captured there must change when one of its media is swapped for
 * another. Both the number of orders and the seed of the random source can be set from the
 * environment.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { OFFERED_MODELS } from '../server/mcp/tools/generation-models.ts';
import { buildRequest } from '../server/mcp/tools/quick-dispatch.ts';
import { checkParameters, type QuickParameters } from '../server/mcp/tools/quick-parameters.ts';
import { messageOf } from '../shared/failure.ts';
import { captureOrder, isServed, MEDIA, OTHER_MEDIA } from './kit/captured-orders.ts';
import { createRandom, type Random } from './kit/random.ts';

beforeAll(() => {
  for (const level of ['error', 'warn', 'log', 'debug'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterAll(() => vi.restoreAllMocks());

const models = OFFERED_MODELS.filter(({ provider = '' }) => isServed(provider));

type Media = Pick<
  QuickParameters,
  'imageBase64' | 'lastFrameBase64' | 'referenceImages' | 'referenceVideos' | 'referenceAudios'
>;

/** Creates an order with random settings and media, which can be a wrong combination. */
function makeOrder({ pick, chance }: Random): QuickParameters {
  const model = pick(models);
  // About one order in ten takes its settings from the lists of a second draw, which gives values
  // that the ordered model may not offer. The second draw can also hit the same model.
  const other = chance(0.1) ? pick(models) : model;
  // An absent or empty list gives undefined before pick is reached, so a model without resolutions
  // gets no resolution. Otherwise a setting is filled in about 40% of the orders.
  const some = <Value>(values: readonly Value[] = []) =>
    values.length > 0 && chance(0.4) ? pick(values) : undefined;
  const pictures = Array<string>(pick([1, 1, 2, 3])).fill(MEDIA.Image);
  // One picture is passed as a plain string and several as a list: a draw of 1 gives the string, a
  // draw of 3 a list of three.
  const imageBase64 = pictures.length > 1 ? pictures : MEDIA.Image;
  // Two of the seven entries are empty, so orders without media stay frequent.
  const media = pick<Media>([
    {},
    {},
    { imageBase64 },
    { imageBase64: MEDIA.Image, lastFrameBase64: MEDIA.Image },
    { referenceImages: pictures },
    { referenceImages: pictures, referenceVideos: [MEDIA.Video] },
    { referenceVideos: [MEDIA.Video], referenceAudios: [MEDIA.Audio] },
  ]);
  const settings = {
    aspectRatio: some(other.aspectRatios),
    resolution: some(other.resolutions),
    duration: some(other.durations),
    imageQuality: some(other.qualities),
    generateAudio: some(other.supportsAudio ? [true, false] : []),
    transparentBackground: some([true, false]),
    variations: model.type === 'image' ? some([1, 2, 4] as const) : undefined,
  };
  const { type, id: modelId } = model;
  const names = { nodeId: 'node', workflowId: 'project', jobId: 'job' };
  return { type, modelId, prompt: 'A fox', ...names, settings, ...media };
}

/** The variants of the order in which one of its media was replaced. */
function* withOtherMedia(order: QuickParameters) {
  for (const name of ['imageBase64', 'lastFrameBase64'] as const) {
    // Only a single string is swapped here. An imageBase64 that is a list yields no variant.
    if (typeof order[name] === 'string') yield { ...order, [name]: OTHER_MEDIA.Image };
  }
  const kinds = { referenceImages: 'Image', referenceVideos: 'Video', referenceAudios: 'Audio' };
  for (const [name, kind] of Object.entries(kinds)) {
    const media = order[name as 'referenceImages'] ?? [];
    // Three reference pictures yield three variants, each with one place changed. The with method
    // copies the list, so the order itself stays as it was for the next variant.
    for (const place of media.keys()) {
      yield { ...order, [name]: media.with(place, OTHER_MEDIA[kind as keyof typeof MEDIA]) };
    }
  }
}

const ORDERS = Number(process.env.MORLAVEX_RANDOM_ORDERS ?? 2000);

test('an outside agent’s order goes out with all that it names, or is refused with a sentence', async () => {
  const random = createRandom(Number(process.env.MORLAVEX_RANDOM_SEED ?? 1));
  const count = { sent: 0, refused: 0 };
  for (let left = ORDERS; left > 0; left -= 1) {
    const order = makeOrder(random);
    const what = JSON.stringify({ ...order, ...(order.imageBase64 && { imageBase64: '…' }) });
    try {
      checkParameters(order, models.find(({ id }) => id === order.modelId)!);
    } catch (error) {
      // The message must be a single line that starts with a visible character and ends with a
      // full stop.
      expect(messageOf(error), what).toMatch(/^\S.*\.$/);
      count.refused += 1;
      continue;
    }
    count.sent += 1;
    const told = await captureOrder(buildRequest(order)).catch((error) => {
      throw new Error(`${messageOf(error).slice(0, 600)} for ${what.slice(0, 500)}`);
    });
    expect(told, what.slice(0, 500)).not.toBe('');
    for (const changed of withOtherMedia(order)) {
      // An equal capture would mean that the swapped medium never reached the outgoing request.
      expect(await captureOrder(buildRequest(changed)), what.slice(0, 500)).not.toBe(told);
    }
  }
  // With 2000 orders, more than 200 must be sent and more than 200 refused. Without this the test
  // could pass while one of its two branches was hardly tried.
  expect(Math.min(count.sent, count.refused)).toBeGreaterThan(ORDERS / 10);
});
