/*
 * Chooses the checks for an order by the end of its path: interactions go to the shared schema,
 * clips and pictures to a small function each. Those two functions return the reason as a text, or
 * undefined if the order fits, and `refuseManagedOrder` alone turns a reason into a `Refusal` with
 * status 400. Missing settings count as their defaults.
 */
import { type Fields, Refusal } from '../http/call.ts';
import { type Model, readInlineInteraction } from './google-requests.ts';

const SIZES_OF_PICTURES: Record<string, readonly unknown[]> = {
  'morlavex/vertex/nano-banana-2': ['512', '1K', '2K', '4K'],
  'morlavex/vertex/nano-banana-2-lite': ['1K'],
};
const SHAPES = '1:1 1:4 1:8 2:3 3:2 3:4 4:1 4:3 4:5 5:4 8:1 9:16 16:9 21:9'.split(' ');
const SIZES_OF_CLIPS = ['1280x720', '720x1280', '1920x1080', '1080x1920'];
const LONGEST = 8;
const OMNI = new Map<string, Model>(
  ['morlavex/vertex/gemini-omni', 'morlavex/vertex/gemini-omni-1.1'].map((name) => [
    name,
    { makes: 'video', images: 6, videos: 3 },
  ]),
);

/**
 * Refuses settings that Google refuses, since the gateway passes them on: of pictures made from words
 * alone, of Veo's clips and of interactions.
 */
export function refuseManagedOrder(path: string, { store: _, ...order }: Fields) {
  // `store` has been taken out above, since the strict schema would refuse it as an unknown field.
  if (path.endsWith('/interactions')) return readInlineInteraction(order, OMNI);
  const reason = path.endsWith('/videos') ? faultOfClip(order) : faultOfPicture(order);
  if (reason) throw new Refusal(400, reason);
}

function faultOfPicture({ model, aspect_ratio = '1:1', image_size = '1K' }: Fields) {
  if (!SHAPES.includes(String(aspect_ratio))) return `Unsupported aspect ratio ${aspect_ratio}`;
  // Models without an entry pass with any size.
  const fits = SIZES_OF_PICTURES[String(model)]?.includes(image_size) ?? true;
  return fits ? undefined : `Unsupported image size ${image_size}`;
}

function faultOfClip({ seconds = LONGEST, size = SIZES_OF_CLIPS[0] }: Fields) {
  if (!SIZES_OF_CLIPS.includes(String(size))) return `Unsupported size ${size}`;
  const isLarge = String(size).includes('1080');
  // Large clips must last 8 seconds: 1920x1080 with 6 is refused, 1280x720 with 6 passes. A text
  // such as "6" counts as a number.
  const fits = (isLarge ? [LONGEST] : [4, 6, LONGEST]).includes(Number(seconds));
  return fits ? undefined : `Unsupported duration ${seconds}`;
}
