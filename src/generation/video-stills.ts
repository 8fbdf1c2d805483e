import { messageOf } from '../../shared/failure.ts';
import { sentenceOf } from '../../shared/failure-text.ts';
import { isVideoNode, type NodePatch, type WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../document/node-index.ts';
import { shownPicture } from '../document/results/shown-picture.ts';
import { getVideoFrameSource } from '../document/results/video-moment.ts';
import type { Canvas } from '../document/store.ts';
import { explainFailure } from './node-failure.ts';

interface StillDependencies {
  canvas: Canvas;
  /** Extracts and saves the frame of a clip at a time. */
  keepFrame(videoUrl: string, seconds: number): Promise<VideoStill>;
}

interface VideoStill {
  /** The address of the saved picture. */
  url: string;
  /** The actual time of the frame, which can be shortly before the requested one. */
  seconds: number;
}

/** A frame of a clip that a node lacks. */
interface Wanted {
  videoUrl: string;
  seconds: number;
  /** The fields that the node must still have when the picture arrives. */
  where: NodePatch;
  use(still: VideoStill): NodePatch;
}

const AT_THE_END = Number.POSITIVE_INFINITY;

/**
 * Extracts the last frame of every finished clip, because other clips can start from it, and the selected
 * frame for every image that shows one; after these the first frame of each clip, for its card.
 */
export function createVideoStills({ canvas, keepFrame }: StillDependencies) {
  const pictures = new Map<string, Promise<VideoStill>>();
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
    const still = await take(wanted.videoUrl, wanted.seconds);
    canvas.changeWithoutUndo({ kind: 'patch', id, patch: wanted.use(still), where: wanted.where });
    return still.url;
  }

  function waiting() {
    const { nodes } = canvas.getState();
    return [findWanted, findWantedStart].flatMap((find) =>
      nodes.flatMap((node) => {
        const wanted = find(node, nodes);
        return wanted && !failed.has(keyOf(wanted)) ? { node, wanted } : [];
      }),
    );
  }

  /** Extracts all missing frames, one at a time, because each opens a whole clip. */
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
        const { where } = next.wanted;
        // Without its frame, an image node would stay empty, so it shows the error.
        if (!isVideoNode(next.node)) {
          const patch = explainFailure(sentenceOf(error));
          canvas.changeWithoutUndo({ kind: 'patch', id: next.node.id, patch, where });
        }
      }
    }
    isBusy = false;
  }

  return {
    take,

    /** Extracts the last frame of a clip now, without waiting for other clips. */
    extractLastVideoFrame: (clip: WorkflowNode) => give(clip, lastFrameOf(clip)),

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
  if (isVideoNode(node) && node.resultUrl) return node.lastFrame ? undefined : lastFrameOf(node);
  const moment = momentOf(node, indexNodes(nodes));
  return moment && !shownPicture(node) ? moment : undefined;
}

/** The first frame, if the clip's card lacks it. */
const findWantedStart = (node: WorkflowNode): Wanted | undefined =>
  isVideoNode(node) && node.resultUrl && !node.firstFrame
    ? {
        videoUrl: node.resultUrl,
        seconds: 0,
        where: { resultUrl: node.resultUrl },
        use: ({ url: firstFrame }) => ({ firstFrame }),
      }
    : undefined;

const lastFrameOf = ({ resultUrl: videoUrl = '' }: WorkflowNode): Wanted => ({
  videoUrl,
  seconds: AT_THE_END,
  where: { resultUrl: videoUrl },
  use: ({ url: lastFrame }) => ({ lastFrame }),
});

function momentOf(image: WorkflowNode, nodes: NodeIndex): Wanted | undefined {
  const { selectedVideoFrameTime, selectedVideoFrameSourceNodeId } = image;
  const clip = getVideoFrameSource(image, nodes);
  if (!clip) return undefined;
  return {
    videoUrl: clip.resultUrl,
    seconds: selectedVideoFrameTime ?? 0,
    where: {
      selectedVideoFrameTime,
      selectedVideoFrameSourceNodeId,
      selectedVideoFrameUrl: undefined,
      resultUrl: undefined,
    },
    use: ({ url, seconds }) => ({
      selectedVideoFrameUrl: url,
      selectedVideoFrameTime: seconds,
      resultAspectRatio: clip.resultAspectRatio,
    }),
  };
}
