/*
 * Checks how a node becomes attachments of a message: which pictures count, how they are numbered,
 * named and described, and when a row of them scrolls. Stored addresses go in and addresses that
 * the window can load come out, so most expectations compare the two forms. The cases share one
 * node with a failed picture and a duplicate, which makes list positions and counts differ.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { NodeType, WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import {
  getAttachmentOverflowState,
  getNodeAttachmentItems,
  getNodeImageOutputs,
  getSelectedVariantIndex,
} from './node-attachments.ts';

beforeEach(() => void vi.stubGlobal('window', { morlavex: {} }));

const at = (name: string) => `/library/images/${name}.png`;
const loaded = (name: string) => `app://library/images/${name}.png`;

/**
 * The lists disagree on positions: "c" has index 2 among the variations but 1 in resultUrls.
 * Variations are listed first and the first entry for a key wins, so index 2 is kept and the time
 * stamp is dropped.
 */
const four = makeNode('lake', 'Image', {
  title: 'Lake',
  prompt: 'A lake',
  status: 'success',
  imageModel: 'lite',
  imageVariations: [
    { status: 'success', url: at('a') },
    { status: 'failed' },
    { status: 'success', url: at('c') },
    { status: 'success', url: at('d') },
  ],
  // "c" appears twice, once with a time stamp.
  resultUrls: [at('a'), `${at('c')}?t=5`, at('d')],
  carouselIndex: 2,
});

test('a picture tells which one of its node it is, whatever failed before it', () => {
  const [shown, ...others] = getNodeAttachmentItems(four);
  expect(others).toEqual([]);
  expect(shown).toEqual({
    id: 'lake:image:2',
    nodeId: 'lake',
    name: 'Lake #3',
    kind: 'Image',
    mediaType: 'Image',
    variantIndex: 2,
    variantCount: 3,
    imageUrls: [loaded('c')],
    previewUrl: loaded('c'),
    previewUrls: [loaded('c')],
    previewKind: 'image',
    description: 'A lake | attached image variant: 3/3 | imageModel: lite, status: success',
  });
  // Numbers come from the slot, not from the position among the surviving pictures, so the failed
  // second slot leaves a gap after #1.
  const all = getNodeAttachmentItems(four, 'all');
  expect(all.map(({ name }) => name)).toEqual(['Lake #1', 'Lake #3', 'Lake #4']);
});

test('the place of what is shown is that of the card', () => {
  expect(getSelectedVariantIndex(four)).toBe(2);
  // The current one has failed, so the first one that exists is used.
  expect(getSelectedVariantIndex({ ...four, carouselIndex: 1 })).toBe(0);
  // Without variations, carouselIndex points into resultUrls instead.
  const results = { imageVariations: undefined, carouselIndex: 1 };
  expect(getSelectedVariantIndex({ ...four, ...results })).toBe(1);
  expect(getSelectedVariantIndex(makeNode('empty', 'Image'))).toBe(0);
});

test('a picture of the web or of this computer is none that could be shown', () => {
  const resultUrls = ['https://a.example/a.png', 'file:///etc/a.png', at('a')];
  const node = makeNode('mixed', 'Image', { resultUrls });
  // The index stays the position in resultUrls, even though the two entries before it are dropped.
  expect(getNodeImageOutputs(node, 'all')).toEqual([{ index: 2, url: loaded('a') }]);
});

const clip = 'library/videos/river.mp4';

// The fox takes two UTF-16 units, so the limits of 48 for names and 220 for descriptions leave 24
// and 110 of them, with no room for the status. The uploaded picture ignores its prompt, so its
// name falls back to the media type. The trimmed clip has no result or frame, so its input serves
// as the preview.
test.each<{ type: NodeType; fields: Partial<WorkflowNode>; item: object }>([
  {
    type: 'Video',
    fields: { resultUrl: clip, lastFrame: at('end'), prompt: 'A river', videoDuration: 8 },
    item: {
      id: 'n:node',
      name: 'A river',
      mediaType: 'Video',
      videoUrl: `app://${clip}`,
      previewUrl: loaded('end'),
      previewUrls: [loaded('end')],
      previewKind: 'image',
      description: 'A river | duration: 8, status: idle',
    },
  },
  {
    type: 'Video Trim',
    fields: { inputUrl: clip },
    item: { name: 'Video node', previewUrl: `app://${clip}`, previewKind: 'video' },
  },
  {
    type: 'Audio Trim',
    fields: { resultUrl: '/library/audios/rain.wav', title: ' Rain ' },
    item: { name: 'Rain', mediaType: 'Audio', audioUrl: 'app://library/audios/rain.wav' },
  },
  {
    type: 'Text',
    fields: { prompt: '🦊'.repeat(300) },
    item: { name: '🦊'.repeat(24), mediaType: 'Text', description: '🦊'.repeat(110) },
  },
  {
    type: 'Image',
    fields: { prompt: 'Holiday 12', isUploadedAsset: true, resultUrl: at('a') },
    item: { name: 'Image node', description: 'status: idle' },
  },
])('$type with $fields', ({ type, fields, item }) => {
  // Each row names only the fields that matter to it, but the array around the item still demands
  // exactly one attachment.
  expect(getNodeAttachmentItems(makeNode('n', type, fields))).toMatchObject([item]);
});

// The furthest scroll position is scrollWidth minus 300. A width of 301 leaves 1, which counts as
// rounding, so nothing overflows. With 400 it is 100, and at 99 the remaining pixel no longer
// counts as more to the right.
test.each([
  { scrollLeft: 0, scrollWidth: 301, shows: [false, false, false] },
  { scrollLeft: 0, scrollWidth: 400, shows: [true, false, true] },
  { scrollLeft: 50, scrollWidth: 400, shows: [true, true, true] },
  { scrollLeft: 99, scrollWidth: 400, shows: [true, true, false] },
])('a row of $scrollWidth in 300, at $scrollLeft', ({ shows, ...strip }) => {
  const state = getAttachmentOverflowState({ ...strip, clientWidth: 300 });
  expect([state.isOverflowing, state.left, state.right]).toEqual(shows);
});
