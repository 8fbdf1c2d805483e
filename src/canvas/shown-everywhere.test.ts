/*
 * Checks that the picture or clip a node shows is the one that others receive from it. `handedOn`
 * collects what an image input, a video input, the clipboard, a download and a stack get from the
 * same node. Fixed cases cover a stopped variation and a carousel index beyond the end, and a run
 * over many seeds compares the receivers for randomly built nodes.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ImageVariation, WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { createRandom } from '../../tests/kit/random.ts';
import { indexNodes } from '../document/node-index.ts';
import {
  getNodeDisplayUrl,
  getShownSlot,
  shownPicture,
  withoutVariations,
} from '../document/results/shown-picture.ts';
import { combineImagesIntoStack, getImageStackItems } from '../document/stacks/image-stacks.ts';
import { getImageInputs } from '../generation/image-inputs.ts';
import { getVideoInputs } from '../generation/video-inputs.ts';
import { clipboardContentOf } from './clipboard/copy.ts';
import { getNodeDownloadItems } from './download/download-items.ts';

beforeAll(() => vi.stubGlobal('window', {}));
afterAll(() => vi.unstubAllGlobals());

/**
 * Its parent id must be the id of the node under test, "node", or its inputs would find no
 * picture.
 */
const child = (type: 'Image' | 'Video') =>
  makeNode('child', type, {
    imageModel: 'morlavex-nano-banana-2-lite',
    videoModel: 'veo-3.1',
    parentIds: ['node'],
  });

/** The picture of a node as other nodes, the clipboard, the assistant and so on receive it. */
function handedOn(node: WorkflowNode) {
  // Only there because a stack takes several pictures. The node under test goes first, so the
  // stack's first url is the one to compare.
  const other = makeNode('other', 'Image', { resultUrl: '/library/other.png', calloutCode: '2' });
  const nodes = indexNodes([node]);
  return {
    'another picture': getImageInputs(child('Image'), nodes)[0]?.sourceUrl,
    'a clip': getVideoInputs(child('Video'), nodes).imageBase64,
    'the clipboard': clipboardContentOf([node]).imageSourceUrl,
    'the disk': getNodeDownloadItems(node, false)[0]?.url,
    'a stack': combineImagesIntoStack([node, other])?.resultUrls?.[0],
  };
}

const failed = { status: 'failed', cancelled: true } as const;
const done = (url: string) => ({ status: 'success', url }) as const;

// The carousel index counts the four variations, not the three finished results. Index 1 is
// therefore 2.png, while the same index in `resultUrls` would give 3.png.
test('with the first of four pictures stopped, the second place holds what is shown there', () => {
  const results = ['/library/2.png', '/library/3.png', '/library/4.png'];
  const node = makeNode('node', 'Image', {
    status: 'success',
    resultUrl: '/library/2.png',
    resultUrls: results,
    carouselIndex: 1,
    imageVariations: [failed, ...results.map(done)],
    calloutCode: '1',
  });
  expect(shownPicture(node)).toMatchObject({ url: '/library/2.png', index: 1, count: 4 });
  // The set has a single entry only if the receivers all got the same url, so one that got nothing
  // would fail this as well.
  expect(new Set(Object.values(handedOn(node)))).toEqual(new Set(['/library/2.png']));
});

test('whatever a picture node went through, what it shows is what everybody gets', () => {
  // The seed stands in the failure messages, so a failing node can be built again from it.
  for (let seed = 1; seed <= 2000; seed += 1) {
    const node = randomPicture(seed);
    const slot = getShownSlot(node);
    const url = shownPicture(node)?.url;
    // A carousel place whose picture has failed or is being made can't be passed on.
    if (slot?.status === 'success') expect(url, `seed ${seed}`).toBe(slot.url);
    for (const [who, given] of Object.entries(handedOn(node))) {
      // Where the node shows no picture the url is undefined, and then the receivers must get
      // nothing either.
      expect(given, `${who}, seed ${seed}`).toBe(url);
    }
    const parts = getImageStackItems(node);
    if (parts.length > 1) expect(parts.map((part) => part.url)).toContain(url);
    // Dropping the variations must not change the picture, although the index then counts other
    // places.
    const settled = { ...node, ...withoutVariations(node) };
    expect(shownPicture(settled)?.url, `without its variations, seed ${seed}`).toBe(url);
  }
});

// Index 7 lies beyond the three clips, so the place comes from `resultUrl`: the second clip, index
// 1. An image made from it gets that clip's last frame, not the clip itself.
test('a clip shows the one that it gives to others, with the picture of its own end', () => {
  const clips = ['/library/1.mp4', '/library/2.mp4', '/library/3.mp4'];
  const node = makeNode('node', 'Video', {
    status: 'success',
    resultUrl: '/library/2.mp4',
    resultUrls: clips,
    carouselIndex: 7,
    lastFrame: '/library/2.png',
  });
  expect(getShownSlot(node)).toMatchObject({ url: '/library/2.mp4', index: 1, count: 3 });
  expect(getNodeDisplayUrl(node)).toBe('/library/2.mp4');
  expect(getNodeDownloadItems(node, false).map(({ url }) => url)).toEqual(['/library/2.mp4']);
  expect(getImageInputs(child('Image'), indexNodes([node]))).toMatchObject([
    { sourceUrl: '/library/2.png', sourceKind: 'video-last-frame', sourceOutputIndex: 1 },
  ]);
});

/** An image node in any state that generations, cancelled runs, stacks and freeze frames can leave. */
function randomPicture(seed: number): WorkflowNode {
  const random = createRandom(seed);
  const count = random.pick([0, 1, 2, 4]);
  // Variations that failed or are still being made have no url, so they take up a place in the
  // carousel without adding a result.
  const variations = Array.from({ length: count }, (_, i): ImageVariation => {
    const status = random.pick(['success', 'failed', 'generating'] as const);
    return status === 'success' ? done(`/library/${i}.png`) : { status };
  });
  const hasVariations = random.chance(0.5);
  // With success, failed, success the urls are 0.png and 2.png, so a place among the results
  // differs from the place among the variations. Without variations the two agree.
  const urls = hasVariations
    ? variations.flatMap(({ url }) => url ?? [])
    : Array.from({ length: count }, (_, i) => `/library/${i}.png`);
  // The status is drawn independently of the results. Index 9 is out of range for any of the
  // counts, and a single result is stored without a list.
  return makeNode('node', 'Image', {
    calloutCode: '1',
    status: random.pick(['success', 'loading', 'error', 'idle']),
    resultUrl: urls[0],
    resultUrls: urls.length > 1 ? urls : undefined,
    imageVariations: hasVariations ? variations : undefined,
    carouselIndex: random.pick([undefined, 0, 1, 2, 3, 9]),
    selectedVideoFrameUrl: urls.length < 2 && random.chance(0.3) ? '/library/frame.png' : undefined,
  });
}
