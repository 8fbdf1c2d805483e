import { messageOf } from '../../shared/failure.ts';
import { isVideoNode, type NodePatch, type WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../canvas/model/node-index.ts';
import type { Canvas } from '../canvas/store.ts';
import { showsVideoFrame } from './freeze-frame.ts';

interface StillDependencies {
  canvas: Canvas;
  /** Takes what a clip shows at a time and gives the address under which it is kept. */
  keepFrame(videoUrl: string, seconds: number): Promise<string>;
}

/** A picture that a node should have of a clip. */
interface Wanted {
  videoUrl: string;
  seconds: number;
  isStillWanted(node: WorkflowNode): boolean;
  use(picture: string): NodePatch;
}

const AT_THE_END = Number.POSITIVE_INFINITY;

/**
 * Gives every finished clip the picture with which it ends, where others start, and every image of a
 * moment of a clip that moment.
 */
export function createVideoStills({ canvas, keepFrame }: StillDependencies) {
  const pictures = new Map<string, Promise<string>>();
  const failed = new Set<string>();
  let isWatching = false;
  let isBusy = false;

  function take(videoUrl: string, seconds: number) {
    const key = keyOf({ videoUrl, seconds });
    const known = pictures.get(key);
    if (known) return known;
    const picture = keepFrame(videoUrl, seconds);
    pictures.set(key, picture);
    picture.catch(() => pictures.delete(key));
    return picture;
  }

  async function give({ id }: WorkflowNode, wanted: Wanted) {
    const picture = await take(wanted.videoUrl, wanted.seconds);
    const node = canvas.getNode(id);
    if (node && wanted.isStillWanted(node)) {
      canvas.amend({ kind: 'patch', id, patch: wanted.use(picture) });
    }
    return picture;
  }

  function waiting() {
    const { nodes } = canvas.getState();
    return nodes.flatMap((node) => {
      const wanted = findWanted(node, nodes);
      return wanted && !failed.has(keyOf(wanted)) ? { node, wanted } : [];
    });
  }

  /** One after the other: each is a whole clip to open. */
  async function takeAll() {
    if (isBusy) return;
    const found = waiting();
    if (found.length === 0) return;
    isBusy = true;
    console.debug(
      `[VideoFrameExtraction] Found ${found.length} video(s) needing lastFrame extraction`,
    );
    for (let [next] = found; next; [next] = waiting()) {
      try {
        await give(next.node, next.wanted);
      } catch (error) {
        console.warn('[VideoFrameExtraction] Failed for node', next.node.id, messageOf(error));
        failed.add(keyOf(next.wanted));
      }
    }
    isBusy = false;
  }

  return {
    take,

    /** For whoever can't wait until it is the clip's turn. */
    takeLastFrame: (clip: WorkflowNode) => give(clip, lastFrameOf(clip)),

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

const keyOf = ({ videoUrl, seconds }: Pick<Wanted, 'videoUrl' | 'seconds'>) =>
  `${seconds} ${videoUrl}`;

function findWanted(node: WorkflowNode, nodes: readonly WorkflowNode[]): Wanted | undefined {
  const isClip = isVideoNode(node) && node.status === 'success' && node.resultUrl;
  if (isClip) return node.lastFrame ? undefined : lastFrameOf(node);
  if (!showsVideoFrame(node) || hasPicture(node)) return undefined;
  return momentOf(node, indexNodes(nodes));
}

const lastFrameOf = ({ resultUrl: videoUrl = '' }: WorkflowNode): Wanted => ({
  videoUrl,
  seconds: AT_THE_END,
  isStillWanted: ({ resultUrl }) => resultUrl === videoUrl,
  use: (lastFrame) => ({ lastFrame }),
});

const hasPicture = ({ selectedVideoFrameUrl, resultUrl }: WorkflowNode) =>
  Boolean(selectedVideoFrameUrl || resultUrl);

function momentOf(image: WorkflowNode, nodes: NodeIndex): Wanted | undefined {
  const { selectedVideoFrameTime: seconds = 0, selectedVideoFrameSourceNodeId = '' } = image;
  const clip = nodes.get(selectedVideoFrameSourceNodeId);
  if (!clip?.resultUrl || clip.status !== 'success') return undefined;
  return {
    videoUrl: clip.resultUrl,
    seconds,
    isStillWanted: (node) => !hasPicture(node) && node.selectedVideoFrameTime === seconds,
    use: (selectedVideoFrameUrl) => ({
      selectedVideoFrameUrl,
      resultAspectRatio: clip.resultAspectRatio,
    }),
  };
}
