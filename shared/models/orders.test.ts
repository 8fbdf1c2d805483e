/*
 * Checks that the answers about an order agree with each other and with the model catalog. Orders
 * built by two small helpers go through `checkOrder`, and `describeRefusal` turns each change into
 * the sentence that is compared. Another test runs the other way: what `getOrderOptions` lists for
 * a feed is put back into `checkOrder`, which must find nothing to change. The rest pins single
 * option lists and the settings that an edit or an extension inherits.
 */
import { expect, test } from 'vitest';
import { triedValues } from '../../tests/kit/tried-values.ts';
import { IMAGE_MODELS, VIDEO_MODELS } from '../providers.ts';
import { feedFrom } from './node-feed.ts';
import {
  checkOrder,
  describeRefusal,
  getInheritedSettings,
  getOrderOptions,
  type Order,
} from './orders.ts';

const image = (modelId: string, settings: Order['settings'], inputs = 0): Order => ({
  type: 'Image',
  modelId,
  settings,
  feed: feedFrom(Array(inputs).fill('Image')),
});
/**
 * The last arguments go to `feedFrom` as they are: the input types, then the mode. Without a mode,
 * `resolveVideoMode` derives it from the types, as in the rows with seven pictures.
 */
const video = (
  modelId: string,
  settings: Order['settings'],
  ...feed: Parameters<typeof feedFrom>
) => ({ type: 'Video', modelId, settings, feed: feedFrom(...feed) }) satisfies Order;

// An empty list means that the order can be sent as it is. A refusal of the model or its inputs
// ends the check before any setting is compared, so those rows expect one sentence. An exceeded
// limit such as 6 is named in it, while an exceeded limit of 0 leads to the general sentence from
// `CANNOT`.
test.each<[Order, string[]]>([
  [image('gemini-flash', { aspectRatio: '16:9', webSearch: true, variationCount: 4 }), []],
  [
    image('gpt-image-2', { transparentBackground: true }),
    ['GPT Image 2 has no transparent background here.'],
  ],
  [
    image('fal-ideogram-4-turbo', { aspectRatio: '21:9' }),
    ['Ideogram 4.0 Turbo doesn’t take the aspect ratio 21:9 here. Use 16:9.'],
  ],
  [image('fal-ideogram-4-turbo', {}, 1), ['Ideogram 4.0 Turbo doesn’t take an input picture.']],
  [image('grok-imagine-image-2.0', {}, 4), ['Grok Imagine 2 takes at most 3 input pictures.']],
  [image('gemini-flash-lite', { aspectRatio: 'Auto', resolution: '1k' }), []],
  [
    image('morlavex-nano-banana-2', { resolution: '4K' }, 1),
    ['Image doesn’t take the resolution 4K here. Use 1K.'],
  ],
  [image('veo-3.1', {}), ['No model for pictures is called “veo-3.1”.']],
  [video('veo-3.1', { resolution: '720p', videoDuration: 4 }, []), []],
  [
    video('veo-3.1', { resolution: '1080p', videoDuration: 4 }, []),
    ['Veo 3.1 doesn’t take the duration 4 s here. Use 8 s.'],
  ],
  [
    video('fal-minimax-h3-max-turbo', {}, ['Image'], 'reference'),
    ['“fal-minimax-h3-max-turbo” takes no references. Use fal-minimax-h3-max.'],
  ],
  [
    video('morlavex-gemini-omni', {}, Array(7).fill('Image')),
    ['Video Omni takes at most 6 reference pictures.'],
  ],
  [
    video('morlavex-veo-3.1-fast', {}, Array(7).fill('Image')),
    ['Video Fast doesn’t take these references.'],
  ],
  [
    video('fal-seedance-2-5', { aspectRatio: '1:1' }, ['Video'], 'video-edit'),
    ['Seedance 2.5 takes the aspect ratio from what it starts with.'],
  ],
])('%o: %j', (order, reasons) => {
  expect(checkOrder(order).map(describeRefusal)).toEqual(reasons);
});

test.each<Parameters<typeof feedFrom>>([
  [[]],
  [['Image']],
  [['Image', 'Image']],
  [['Image'], 'reference'],
  [['Video']],
  [['Video'], 'video-edit'],
])('from %j %s, every option of every model fits', (...given) => {
  const feed = { ...feedFrom(...given), ratio: 4 / 3 };
  const models = [
    ...IMAGE_MODELS.map(({ id }) => ({ type: 'Image' as const, modelId: id, feed })),
    ...VIDEO_MODELS.map(({ id }) => ({ type: 'Video' as const, modelId: id, feed })),
  ];
  // Without settings, `checkOrder` judges only the model and its inputs, so this keeps the models
  // that accept the feed.
  const able = models.filter((order) => checkOrder(order).length === 0);
  // With an empty list, the loop below would pass without checking anything.
  expect(able.length).toBeGreaterThan(0);
  for (const order of able) {
    for (const [name, values] of Object.entries(getOrderOptions(order))) {
      for (const value of triedValues(values)) {
        // Each value is tried alone, because options that fit singly can exclude each other, as
        // 1080p and 4 s do for Veo 3.1.
        expect(checkOrder({ ...order, settings: { [name]: value } }), order.modelId).toEqual([]);
      }
    }
  }
});

test('what a service refuses is no option', () => {
  // Neither a feed nor a resolution is given, so these are the options for a prompt alone, before
  // a chosen resolution can narrow the durations.
  const of = (type: Order['type'], modelId: string) => getOrderOptions({ type, modelId });
  expect(of('Image', 'gpt-image-2').transparentBackground).toEqual([]);
  expect(of('Image', 'pika-gpt-image-2').transparentBackground).toEqual([]);
  expect(of('Image', 'fal-seedream-5-pro').resolution).toEqual(['1K', '2K']);
  expect(of('Video', 'runware-veo-3-1').videoDuration).toEqual([4, 6, 8]);
});

test('an edit keeps all measures of its clip, an extension only the shape', () => {
  // A setting is inherited if the model has options for it but this order has none. The aspect
  // ratio also counts if the input locks it outside the reference mode. The results come in the
  // order of `MEASURES`.
  const keptOf = (videoMode?: 'video-edit') =>
    getInheritedSettings(video('fal-seedance-2-5', {}, ['Video'], videoMode));
  expect(keptOf('video-edit')).toEqual(['aspectRatio', 'resolution', 'videoDuration']);
  expect(keptOf()).toEqual(['aspectRatio']);
});
