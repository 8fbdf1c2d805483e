/*
 * Checks the names and file types that saved media get. A table sends node fields through
 * getNodeDownloadItems and compares whole file names, so numbering, cleaning and extension are
 * tested together. The other tests cover long names, path-like ids, several nodes at once and
 * types guessed from an address.
 */
import { expect, test } from 'vitest';
import type { NodeType, WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { getDownloadItems, getNodeDownloadItems, guessMediaFileType } from './download-items.ts';

const success = (url: string) => ({ status: 'success', url }) as const;

test.each<[string, NodeType, Partial<WorkflowNode>, boolean, string[]]>([
  [
    'every variation',
    'Image',
    { imageVariations: ['/a.png', '/b.webp', '/c.jpg'].map(success) },
    true,
    ['image_id_1.png', 'image_id_2.webp', 'image_id_3.jpg'],
  ],
  [
    'the shown one alone',
    'Image',
    { imageVariations: ['/a.png', '/b.webp'].map(success), carouselIndex: 1 },
    false,
    ['image_id.webp'],
  ],
  [
    'a name that no file system takes',
    'Image',
    { title: `a/b:${'c'.repeat(100)}`, resultUrl: '/a.png' },
    true,
    [`a_b_${'c'.repeat(76)}_id.png`],
  ],
  [
    'an upload without its old ending',
    'Video',
    { title: 'Final Cut.MOV', resultUrl: '/x.MOV?x=1', isUploadedAsset: true },
    true,
    ['Final Cut_id.mov'],
  ],
  [
    'every take of a clip',
    'Video',
    { resultUrl: '/b.mp4', resultUrls: ['/a.mp4', '/b.mp4'], carouselIndex: 1 },
    true,
    ['video_id_1.mp4', 'video_id_2.mp4'],
  ],
  [
    'a picture that is only called "Image"',
    'Image',
    { title: 'Image', prompt: 'Fox', resultUrl: '/a.png' },
    false,
    ['Fox_id.png'],
  ],
  ['a sound', 'Audio', { prompt: 'Rain', resultUrl: '/rain.mp3' }, true, ['Rain_id.mp3']],
  ['nothing', 'Image', {}, true, []],
])('a download holds %s', (_what, type, fields, all, names) => {
  // Names stop at 80 signs: `a/b:` becomes the four signs `a_b_`, which leaves room for 76 of the
  // 100 letters.
  const items = getNodeDownloadItems(makeNode('id', type, fields), all);
  expect(items.map(({ filename }) => filename)).toEqual(names);
});

test('a file takes a long name in any script', () => {
  const node = makeNode(crypto.randomUUID(), 'Image', {
    prompt: '雨の中の小さな舟'.repeat(20),
    resultUrl: '/a.png',
  });
  const filename = getNodeDownloadItems(node, true)[0]?.filename;
  // The prompt has 160 signs of three bytes each. Even 80 of them would take 240 bytes, so the
  // byte limit has to cut further. U+FFFD would show that the cut fell inside a letter.
  expect(filename).toMatch(/^雨の中の小さな舟.*[^\uFFFD]_[\da-f-]{36}\.png$/);
  expect(new TextEncoder().encode(filename).length).toBeLessThan(240);
});

test('no file is named into another folder', () => {
  const node = makeNode('../../a', 'Image', { title: '..', resultUrl: '/a.png' });
  expect(getNodeDownloadItems(node, true)[0]?.filename).toBe('.._.._.._a.png');
});

test('the files of several nodes sort as one reads the canvas', () => {
  const shot = (id: string, x: number, y: number) =>
    makeNode(id, 'Image', { x, y, prompt: 'Fox', resultUrl: '/a.png' });
  const nodes = [
    shot('c', 0, 500),
    shot('b', 400, 0),
    makeNode('empty', 'Image'),
    shot('a', 0, 30),
  ];
  const nameOf = ({ filename }: { filename: string }) => filename;
  // The result keeps the order of the input, and the number alone tells the reading order. `a`
  // comes before `b` although it lies 30 lower, and the empty node uses up no number.
  expect(getDownloadItems(nodes, false).map(nameOf)).toEqual([
    '03 Fox_c.png',
    '02 Fox_b.png',
    '01 Fox_a.png',
  ]);
  expect(getDownloadItems(nodes.slice(2), false).map(nameOf)).toEqual(['Fox_a.png']);
});

test.each([
  ['data:image/jpeg;base64,AA', 'image', 'image/jpeg', '.jpg'],
  ['data:,x', 'video', 'video/mp4', '.mp4'],
  ['/x.MOV?x=1', 'video', 'video/quicktime', '.mov'],
  ['https://x.test/a.b/c', 'image', 'image/png', '.png'],
] as const)('%s is %s of type %s', (url, kind, mimeType, extension) => {
  // `data:,x` names no type and gets the usual one of its kind. The dot in `a.b/c` belongs to a
  // folder, not to an ending.
  const type = guessMediaFileType(url, kind);
  expect([type.mimeType, type.extensions[0]]).toEqual([mimeType, extension]);
});
