/*
 * Checks that words such as "image 3" in a prompt still point at the right picture when connected
 * inputs are removed or exchanged. The tests apply an edit to a canvas and read the prompt back
 * from it, so the edit itself has to do the rewording.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { disconnectNodes } from '../changes/connecting.ts';
import { EMPTY_DOCUMENT } from '../document.ts';
import { createCanvas } from '../store.ts';
import { findUnknownInput } from './named-inputs.ts';

/**
 * With a, b and c connected, "image 3" is c and "Image 2" is b. "image 3:2" is a shape, and no
 * ninth picture exists, so both stay as written.
 */
const PROMPT = 'Put image 3 on Image 2, in an image 3:2. No image 9.';

/**
 * Without a, the order is b, c: c becomes 2 and b becomes 1. Without b, it is a, c, and b gets the
 * next free number, 3. An exchange keeps the words, so "image 3" then means b.
 */
const CHANGES: Record<
  string,
  [change: (canvas: ReturnType<typeof createCanvas>) => void, prompt: string]
> = {
  'the first is deleted': [
    (canvas) => canvas.edit({ kind: 'remove', ids: ['a'] }),
    'Put image 2 on Image 1, in an image 3:2. No image 9.',
  ],
  'a named one is disconnected': [
    (canvas) => {
      const { nodes } = canvas.getState();
      canvas.edit(disconnectNodes({ parentId: 'b', childId: 'card' }, nodes));
    },
    'Put image 2 on Image 3, in an image 3:2. No image 9.',
  ],
  'two are exchanged': [
    (canvas) =>
      canvas.edit({ kind: 'patch', id: 'card', patch: { parentIds: ['text', 'a', 'c', 'b'] } }),
    PROMPT,
  ],
};

test.each(Object.entries(CHANGES))(
  'when %s, the prompt means the pictures that it should, and undo brings its words back',
  (_, [change, prompt]) => {
    const photos = ['a', 'b', 'c'].map((id) =>
      makeNode(id, 'Image', { status: 'success', resultUrl: `/${id}.png` }),
    );
    const parentIds = ['text', 'a', 'b', 'c'];
    const card = makeNode('card', 'Image', { prompt: PROMPT, parentIds });
    const canvas = createCanvas({
      ...EMPTY_DOCUMENT,
      nodes: [makeNode('text', 'Text', { prompt: 'in ink' }), ...photos, card],
    });
    change(canvas);
    expect(canvas.getNode('card')?.prompt).toBe(prompt);
    const index = canvas.getNodeIndex();
    const unknown = prompt.includes('on Image 3') && index.get('card')!.parentIds.length < 4;
    expect(findUnknownInput(index.get('card')!, index)).toBe(unknown ? 'Image 3' : 'image 9');
    // One undo is enough, so the new words must belong to the same step as the edit.
    canvas.undo();
    expect(canvas.getNode('card')?.prompt).toBe(PROMPT);
  },
);

test('the words of a clip follow its frames when one of three pictures is disconnected', () => {
  const photos = ['a', 'b', 'c'].map((id) =>
    makeNode(id, 'Image', { status: 'success', resultUrl: `/${id}.png` }),
  );
  // Three pictures are references, in the order a, b, c. Without a, two are left and become
  // frames: b is still the end, so c is the start. Hence c goes from 3 to 1, while b stays 2.
  const clip = makeNode('clip', 'Video', {
    prompt: 'Put image 3 on image 2',
    parentIds: ['a', 'b', 'c'],
    frameInputs: [
      { nodeId: 'a', order: 'start' },
      { nodeId: 'b', order: 'end' },
    ],
  });
  const canvas = createCanvas({ ...EMPTY_DOCUMENT, nodes: [...photos, clip] });
  canvas.edit(disconnectNodes({ parentId: 'a', childId: 'clip' }, canvas.getState().nodes));
  expect(canvas.getNode('clip')?.prompt).toBe('Put image 1 on image 2');
});

test('a style with a picture keeps its other inputs when one of them is deleted', () => {
  const [a, b, style] = ['a', 'b', 'style'].map((id) =>
    makeNode(id, id === 'style' ? 'Style' : 'Character', { resultUrl: `/${id}.png` }),
  );
  // The style's own picture counts as image 1, so b is image 3 here.
  const connected = { ...style!, prompt: 'Like image 3', parentIds: ['a', 'b'] };
  const canvas = createCanvas({ ...EMPTY_DOCUMENT, nodes: [a!, b!, connected] });
  canvas.edit({ kind: 'remove', ids: ['a'] });
  // The first image that is sent is the style's own.
  expect(canvas.getNode('style')).toMatchObject({ parentIds: ['b'], prompt: 'Like image 2' });
});
