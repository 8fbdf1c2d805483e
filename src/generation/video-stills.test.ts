/*
 * Tests how missing frames of clips are found, taken one at a time and written to their nodes. A
 * canvas is opened with finished clips and a fake frame extractor, which records each request and
 * leaves it open until the test answers it. Edits to the canvas start new searches through its
 * subscription, so the order of edits and answers in a test matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { createCanvas } from '../document/store.ts';
import { createVideoStills } from './video-stills.ts';

beforeEach(() => {
  for (const level of ['debug', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => vi.restoreAllMocks());

/** The length of every clip, in seconds. */
const LENGTH = 5;

/**
 * A timer runs after the pending promise callbacks, so by then the node has been patched and the
 * next frame requested.
 */
const settle = () => new Promise((done) => setTimeout(done));

/**
 * The clips already have a first frame, so only their last frames are missing at the start.
 */
function openCanvas(...clips: [id: string, resultUrl: string][]) {
  const nodes = clips.map(([id, resultUrl]) =>
    makeNode(id, 'Video', { status: 'success', resultUrl, firstFrame: '/first.png' }),
  );
  const canvas = createCanvas({ ...EMPTY_DOCUMENT, nodes });
  const asked: string[] = [];
  const answers: ((frame: string | Error) => void)[] = [];
  const stills = createVideoStills({
    canvas,
    keepFrame(url, seconds) {
      // A last frame is requested at Infinity and recorded as the bare address. A chosen time is
      // recorded too, such as "/a.mp4 at 2".
      asked.push(Number.isFinite(seconds) ? `${url} at ${seconds}` : url);
      return new Promise((keep, fail) => {
        // Requests past the end give the end: both Infinity and 9 become 5.
        const taken = Math.min(seconds, LENGTH);
        answers.push((frame) =>
          frame instanceof Error ? fail(frame) : keep({ url: frame, seconds: taken }),
        );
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
      // Answers go to the oldest open request first.
      answers.shift()?.(frame);
      await settle();
    },
  };
}

test('clips are opened one after the other, and one that is lost is not tried for ever', async () => {
  const { canvas, asked, answer, node } = openCanvas(['a', '/a.mp4'], ['b', '/b.mp4']);
  expect(asked).toEqual(['/a.mp4']);
  await answer(new Error('Video load failed'));
  // The move changes the nodes, which starts a search, but the frame of "b" is still being taken.
  canvas.edit({ kind: 'move', ids: ['a'], dx: 1, dy: 0 });
  expect(asked).toEqual(['/a.mp4', '/b.mp4']);
  await answer('/b.png');
  // Nothing is being taken now, so this move does start a new search, and "a" must be left out of
  // it because it failed.
  canvas.edit({ kind: 'move', ids: ['a'], dx: 1, dy: 0 });
  expect(asked).toHaveLength(2);
  expect(node('a').lastFrame).toBeUndefined();
  expect(node('b').lastFrame).toBe('/b.png');
});

test('a frame is kept while other nodes change, and dropped when its clip has gone', async () => {
  const { canvas, asked, answer, node } = openCanvas(['a', '/a.mp4?t=1']);
  // The clip is replaced while its frame is being taken. The late picture no longer matches the
  // node's resultUrl, so it isn't written.
  canvas.edit({ kind: 'patch', id: 'a', patch: { resultUrl: '/new.mp4' } });
  await answer('/a.png');
  expect(node('a').lastFrame).toBeUndefined();
  expect(asked).toEqual(['/a.mp4?t=1', '/new.mp4']);
  // A move leaves resultUrl as it is, so the picture that arrives next is still accepted.
  canvas.edit({ kind: 'move', ids: ['a'], dx: 1, dy: 0 });
  await answer('/new.png');
  expect(node('a').lastFrame).toBe('/new.png');

  // The picture that came too late was still remembered by address and time, so going back to the
  // old clip needs no third request.
  canvas.edit({ kind: 'patch', id: 'a', patch: { resultUrl: '/a.mp4?t=1', lastFrame: undefined } });
  await settle();
  expect(node('a').lastFrame).toBe('/a.png');
  expect(asked).toHaveLength(2);
});

test('the first frames are taken after the last ones, which new clips may wait for', async () => {
  const { canvas, asked, answer, node } = openCanvas(['a', '/a.mp4'], ['b', '/b.mp4']);
  // The first frame of "a" is missing from here on, yet the last frame of "b" is requested before
  // it.
  canvas.edit({ kind: 'patch', id: 'a', patch: { firstFrame: undefined } });
  await answer('/a.png');
  await answer('/b.png');
  await answer('/start.png');
  expect(asked).toEqual(['/a.mp4', '/b.mp4', '/a.mp4 at 0']);
  expect(node('a')).toMatchObject({ firstFrame: '/start.png', lastFrame: '/a.png' });
});

test('whoever needs a frame at once shares the one that is being taken', async () => {
  const { stills, asked, answer, node } = openCanvas(['a', '/a.mp4']);
  // The watcher has already requested this frame, so the call gets the same promise and opens no
  // second clip.
  const taken = stills.extractLastVideoFrame(node('a'));
  await answer('/a.png');
  expect(await taken).toBe('/a.png');
  expect(asked).toHaveLength(1);
});

test('an image that is fed by a clip shows the chosen moment as soon as the clip is there', async () => {
  const { canvas, asked, answer, node } = openCanvas(['a', '/a.mp4']);
  await answer('/last.png');
  const addStill = (id: string, selectedVideoFrameTime: number) => {
    const frame = { selectedVideoFrameTime, selectedVideoFrameSourceNodeId: 'a' };
    canvas.edit({ kind: 'add', nodes: [makeNode(id, 'Image', { parentIds: ['a'], ...frame })] });
  };
  addStill('still', 2);
  expect(asked.at(-1)).toBe('/a.mp4 at 2');
  await answer('/two.png');
  expect(node('still').selectedVideoFrameUrl).toBe('/two.png');

  // The clip lasts 5 seconds, so the node must end up with the actual time of its picture and not
  // with 9.
  addStill('late', 9);
  await answer('/end.png');
  expect(node('late')).toMatchObject({
    selectedVideoFrameUrl: '/end.png',
    selectedVideoFrameTime: LENGTH,
  });
});

test.each(['loading', 'error'] as const)(
  'a clip whose next run is %s gives the pictures of the one that it still shows',
  async (status) => {
    const { canvas, answer, node } = openCanvas(['a', '/a.mp4']);
    // The status changes while the frame is being taken. The picture is still accepted, since only
    // resultUrl has to match.
    canvas.changeWithoutUndo({ kind: 'patch', id: 'a', patch: { status } });
    await answer('/last.png');
    const frame = { selectedVideoFrameTime: 2, selectedVideoFrameSourceNodeId: 'a' };
    canvas.edit({
      kind: 'add',
      nodes: [makeNode('still', 'Image', { parentIds: ['a'], ...frame })],
    });
    await answer('/two.png');
    expect(node('still').selectedVideoFrameUrl).toBe('/two.png');

    canvas.edit({ kind: 'patch', id: 'a', patch: { resultUrl: '/b.mp4', lastFrame: undefined } });
    await answer('/b.png');
    expect(node('a').lastFrame).toBe('/b.png');
  },
);

test('each clip of a node keeps its own last frame, also when one goes back to it', async () => {
  const { canvas, answer, node } = openCanvas(['a', '/1.mp4']);
  await answer('/1.png');
  canvas.edit({ kind: 'patch', id: 'a', patch: { resultUrl: '/2.mp4', lastFrame: undefined } });
  await answer('/2.png');
  expect(node('a').lastFrame).toBe('/2.png');
  canvas.undo();
  // This is checked without waiting, so the old frame has to come back with the undo itself and
  // not from a later patch.
  expect(node('a')).toMatchObject({ resultUrl: '/1.mp4', lastFrame: '/1.png' });
});
