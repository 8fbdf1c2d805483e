import { messageOf } from '../../shared/failure.ts';
import { isVideoNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import type { Canvas } from '../canvas/store.ts';
import { mediaUrlKey } from './media-url.ts';

interface LastFrameDependencies {
  canvas: Canvas;
  /** Takes the last frame of a clip and gives the address under which it is kept. */
  keepLastFrame(videoUrl: string): Promise<string>;
}

/** Gives every finished clip the picture with which it ends: others start there. */
export function createLastFrames({ canvas, keepLastFrame }: LastFrameDependencies) {
  const frames = new Map<string, Promise<string>>();
  const failed = new Set<string>();
  let isWatching = false;
  let isBusy = false;

  function frameOf(videoUrl: string) {
    const key = mediaUrlKey(videoUrl);
    const known = frames.get(key);
    if (known) return known;
    const frame = keepLastFrame(videoUrl);
    frames.set(key, frame);
    frame.catch(() => frames.delete(key));
    return frame;
  }

  async function take({ id, resultUrl = '' }: WorkflowNode) {
    const lastFrame = await frameOf(resultUrl);
    if (canvas.getNode(id)?.resultUrl === resultUrl) {
      canvas.amend({ kind: 'patch', id, patch: { lastFrame } });
    }
    return lastFrame;
  }

  const waiting = () =>
    canvas
      .getState()
      .nodes.filter(
        (node) =>
          isVideoNode(node) &&
          node.status === 'success' &&
          node.resultUrl &&
          !node.lastFrame &&
          !failed.has(mediaUrlKey(node.resultUrl)),
      );

  /** One after the other: each is a whole clip to open. */
  async function takeAll() {
    if (isBusy) return;
    const found = waiting();
    if (found.length === 0) return;
    isBusy = true;
    console.debug(
      `[VideoFrameExtraction] Found ${found.length} video(s) needing lastFrame extraction`,
    );
    for (let [node] = found; node; [node] = waiting()) {
      try {
        await take(node);
      } catch (error) {
        console.warn('[VideoFrameExtraction] Failed for node', node.id, messageOf(error));
        failed.add(mediaUrlKey(node.resultUrl ?? ''));
      }
    }
    isBusy = false;
  }

  return {
    /** The last frame of this clip right now, for whoever can't wait until it is its turn. */
    take,

    watch() {
      if (!isWatching) {
        isWatching = true;
        canvas.subscribe((state, before) => {
          if (state.nodes !== before.nodes) takeAll();
        });
      }
      takeAll();
    },
  };
}
