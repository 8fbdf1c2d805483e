/*
 * Checks the order of the provider table against getProviderId: for each image and video model
 * whose provider is offered, the first entry with a branch that serves it must be that same
 * provider.
 */
import { expect, test, vi } from 'vitest';
import { IMAGE_MODELS, VIDEO_MODELS } from '../../../shared/providers.ts';
import { getProviderId } from '../providers/model-provider.ts';
import { GENERATION_PROVIDERS } from './provider-table.ts';

/** Pika is offered only when its address is set. */
vi.hoisted(() => vi.stubEnv('MORLAVEX_PIKA_API_URL', 'https://pika.test'));

const offered = GENERATION_PROVIDERS.map(({ id }) => id);

test.each([
  { type: 'image', models: IMAGE_MODELS },
  { type: 'video', models: VIDEO_MODELS },
])(
  'every $type model of an offered provider is served by it, and by no other',
  ({ type, models }) => {
    const servedBy = (modelId: string) =>
      GENERATION_PROVIDERS.find(({ images, videos = [] }) =>
        (type === 'image' ? [images] : videos).some((branch) => branch?.serves(modelId)),
      )?.id;
    const ids = models.map(({ id }) => id).filter((id) => offered.includes(getProviderId(id)));
    // Without a single id, the comparison below would hold between two empty lists and prove
    // nothing.
    expect(ids.length).toBeGreaterThan(0);
    expect(ids.map((id) => [id, servedBy(id)])).toEqual(ids.map((id) => [id, getProviderId(id)]));
  },
);
