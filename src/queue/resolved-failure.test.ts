import { expect, test, vi } from 'vitest';
import { makeNode } from '../../tests/kit/make-node.ts';
import { isFailureResolved } from './resolved-failure.ts';
import { openWindow } from './testing.ts';

vi.spyOn(console, 'debug').mockReturnValue();

test('a failure for want of an input is over once the input is there', async () => {
  const { queue, provider, canvas, node } = await openWindow([
    makeNode('a', 'Image', { prompt: 'a' }),
    makeNode('b', 'Image', { prompt: 'b', parentIds: ['a'] }),
    makeNode('c', 'Image', { prompt: 'c', parentIds: ['b'] }),
  ]);
  const isOver = (id: string) => isFailureResolved(node(id), canvas.getNodeIndex(), new Set());
  const { runId } = queue.triggerQueue({ targetNodeIds: ['a', 'b', 'c'] });
  await provider.finish(`${runId}:a`, 'error');
  expect(['a', 'b', 'c'].map(isOver)).toEqual([false, false, false]);

  const again = queue.triggerQueue({ targetNodeId: 'a' });
  expect(isOver('b')).toBe(false);
  await provider.finish(`${again.runId}:a`);
  // The last node still needs the picture of the second, so its failure isn't resolved.
  expect(['a', 'b', 'c'].map(isOver)).toEqual([false, true, false]);

  // The picture that the first one still shows isn't the new one.
  const renewed = queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
  await provider.finish(`${renewed.runId}:a`, 'error');
  expect([node('a').resultUrl, isOver('b')]).toEqual([expect.any(String), false]);
});
