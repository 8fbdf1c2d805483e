import { expect, test } from 'vitest';
import type { NodeType, WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../testing.ts';
import { getNodeDownloadItems, guessMediaFileType } from './download-items.ts';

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
  ['a sound', 'Audio', { prompt: 'Rain', resultUrl: '/rain.mp3' }, true, ['Rain_id.mp3']],
  ['nothing', 'Image', {}, true, []],
])('a download holds %s', (_what, type, fields, all, names) => {
  const items = getNodeDownloadItems(makeNode('id', type, fields), all);
  expect(items.map(({ filename }) => filename)).toEqual(names);
});

test.each([
  ['data:image/jpeg;base64,AA', 'image', 'image/jpeg', '.jpg'],
  ['data:,x', 'video', 'video/mp4', '.mp4'],
  ['/x.MOV?x=1', 'video', 'video/quicktime', '.mov'],
  ['https://x.test/a.b/c', 'image', 'image/png', '.png'],
] as const)('%s is %s of type %s', (url, kind, mimeType, extension) => {
  const type = guessMediaFileType(url, kind);
  expect([type.mimeType, type.extensions[0]]).toEqual([mimeType, extension]);
});
