import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { duplicate } from './duplicate.ts';

test('what was made from one another stays so in the copies', () => {
  const words = makeNode('words', 'Text');
  const picture = makeNode('picture', 'Image', { parentIds: ['words'] });
  const clip = makeNode('clip', 'Video', {
    parentIds: ['picture'],
    frameInputs: [{ nodeId: 'picture', order: 'start' }],
  });
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [words, picture, clip] });
  duplicate.run({ nodeIds: ['picture', 'clip'] } as never);
  const [newPicture, newClip] = canvas.getState().nodes.slice(3);
  expect(newPicture?.parentIds).toEqual(['words']);
  expect(newClip).toMatchObject({
    parentIds: [newPicture?.id],
    frameInputs: [{ nodeId: newPicture?.id, order: 'start' }],
  });
});
