/*
 * Checks for the served image and video models that cancelling during the upload of an input
 * picture leaves no order behind. Each model gets a fresh canvas with a photo feeding one card;
 * pressing Generate there yields the request, which is captured once undisturbed and once
 * cancelled.
 */
import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { beforeAll, expect, test, vi } from 'vitest';
import { IMAGE_MODELS, VIDEO_MODELS } from '../shared/providers.ts';
import { EMPTY_DOCUMENT } from '../src/document/document.ts';
import { createCanvas } from '../src/document/store.ts';
import { captureCancelled, captureOrder, isServed } from './kit/captured-orders.ts';
import { makeNode } from './kit/make-node.ts';
import { pressGenerate } from './kit/press-generate.ts';

beforeAll(() => {
  for (const level of ['error', 'warn', 'log', 'debug'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});

/** A picture that takes its time on the way. Nothing in it can be made smaller. */
async function takeLargePicture() {
  const raw = { width: 480, height: 360, channels: 3 } as const;
  // Random bytes don't compress: the 480 × 360 × 3 = 518,400 bytes stay about as many in the PNG
  // and become more than 691,000 characters in base64.
  const picture = await sharp(randomBytes(480 * 360 * 3), { raw })
    .png()
    .toBuffer();
  return `data:image/png;base64,${picture.toString('base64')}`;
}

test.each(['Image', 'Video'] as const)(
  '%s: what is cancelled while its picture is sent is not ordered, whoever pays',
  async (type) => {
    const resultUrl = await takeLargePicture();
    const photo = makeNode('photo', 'Image', { resultUrl, resultAspectRatio: '4/3' });
    const ordered: string[] = [];
    const payers = new Set<string>();
    for (const { id, provider } of type === 'Image' ? IMAGE_MODELS : VIDEO_MODELS) {
      if (!isServed(provider)) continue;
      const canvas = createCanvas();
      const card = makeNode('node', type, { prompt: 'A fox', model: id, parentIds: ['photo'] });
      canvas.open({ ...EMPTY_DOCUMENT, nodes: [photo, card] }, { workflowId: 'film', revision: 1 });
      const [request] = await pressGenerate(canvas, async () => resultUrl);
      // Another model takes the place of one that can't use the picture.
      if ((request?.imageModel ?? request?.videoModel) !== id) continue;
      // Shows that this request does lead to an order when left alone; without that, finding none
      // after the cancel would prove nothing.
      expect(await captureOrder(request!), id).not.toBe('');
      payers.add(provider);
      const { order } = await captureCancelled(request!);
      if (order) ordered.push(id);
    }
    // Models can be skipped above, so this makes sure that all three payers were really tried
    // before the empty list counts.
    expect([...payers], 'who pays').toEqual(expect.arrayContaining(['morlavex', 'fal', 'kie']));
    expect(ordered).toEqual([]);
  },
);
