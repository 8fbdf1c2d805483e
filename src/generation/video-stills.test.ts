import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { EMPTY_DOCUMENT } from '../canvas/model/document.ts';
import { createCanvas } from '../canvas/store.ts';
import { makeNode } from '../canvas/testing.ts';
import { createVideoStills } from './video-stills.ts';

beforeEach(() => {
  for (const level of ['debug', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => vi.restoreAllMocks());

const settle = () => new Promise((done) => setTimeout(done));

function openCanvas(...clips: [id: string, resultUrl: string][]) {
  const nodes = clips.map(([id, resultUrl]) =>
    makeNode(id, 'Video', { status: 'success', resultUrl }),
  );
  const canvas = createCanvas({ ...EMPTY_DOCUMENT, nodes });
  const asked: string[] = [];
  const answers: ((frame: string | Error) => void)[] = [];
  const stills = createVideoStills({
    canvas,
    keepFrame(url, seconds) {
      asked.push(Number.isFinite(seconds) ? `${url} at ${seconds}` : url);
      return new Promise((keep, fail) => {
        answers.push((frame) => (frame instanceof Error ? fail(frame) : keep(frame)));
      });
    },
  });
  stills.watch();
  return {
    canvas,
    stills,
    asked,
    node: (id: string) => canvas.getNode(id) as WorkflowNode,
    async answer(frame: string | Error) {
      answers.shift()?.(frame);
      await settle();
    },
  };
}

test('clips are opened one after the other, and one that is lost is not tried for ever', async () => {
  const { canvas, asked, answer, node } = openCanvas(['a', '/a.mp4'], ['b', '/b.mp4']);
  expect(asked).toEqual(['/a.mp4']);
  await answer(new Error('Video load failed'));
  canvas.edit({ kind: 'move', ids: ['a'], dx: 1, dy: 0 });
  expect(asked).toEqual(['/a.mp4', '/b.mp4']);
  await answer('/b.png');
  canvas.edit({ kind: 'move', ids: ['a'], dx: 1, dy: 0 });
  expect(asked).toHaveLength(2);
  expect(node('a').lastFrame).toBeUndefined();
  expect(node('b').lastFrame).toBe('/b.png');
});

test('a frame is kept while other nodes change, and dropped when its clip has gone', async () => {
  const { canvas, asked, answer, node } = openCanvas(['a', '/a.mp4?t=1']);
  canvas.edit({ kind: 'patch', id: 'a', patch: { resultUrl: '/new.mp4' } });
  await answer('/a.png');
  expect(node('a').lastFrame).toBeUndefined();
  expect(asked).toEqual(['/a.mp4?t=1', '/new.mp4']);
  canvas.edit({ kind: 'move', ids: ['a'], dx: 1, dy: 0 });
  await answer('/new.png');
  expect(node('a').lastFrame).toBe('/new.png');

  canvas.edit({ kind: 'patch', id: 'a', patch: { resultUrl: '/a.mp4?t=1', lastFrame: undefined } });
  await settle();
  expect(node('a').lastFrame).toBe('/a.png');
  expect(asked).toHaveLength(2);
});

test('whoever needs a frame at once shares the one that is being taken', async () => {
  const { stills, asked, answer, node } = openCanvas(['a', '/a.mp4']);
  const taken = stills.takeLastFrame(node('a'));
  await answer('/a.png');
  expect(await taken).toBe('/a.png');
  expect(asked).toHaveLength(1);
});

test('an image that is fed by a clip shows the chosen moment as soon as the clip is there', async () => {
  const { canvas, asked, answer, node } = openCanvas(['a', '/a.mp4']);
  await answer('/last.png');
  const frame = { selectedVideoFrameTime: 2, selectedVideoFrameSourceNodeId: 'a' };
  canvas.edit({ kind: 'add', nodes: [makeNode('still', 'Image', frame)] });
  expect(asked.at(-1)).toBe('/a.mp4 at 2');
  await answer('/two.png');
  expect(node('still').selectedVideoFrameUrl).toBe('/two.png');
});
