/*
 * Works out how a clip uses its connected inputs, and what its card shows and offers for them.
 * getVideoSetup resolves the mode from the inputs and the node's choice, and the other functions
 * take that setup, so it must belong to the same state of the node. Nothing here changes a node:
 * switches and swaps come back as patches. Two orders matter: parentIds for references and
 * frameInputs for start and end.
 */
import {
  classifyInputNodes,
  orderFrames,
  type ResolvedVideoMode,
  resolveVideoMode,
  type VideoInput,
  type VideoSetup,
} from '../../../shared/models/video-mode.ts';
import type { FrameInput, NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { getConnectedInputs, swapIds } from './connected-inputs.ts';

export function getVideoSetup(node: WorkflowNode, nodes: NodeIndex): VideoSetup {
  // The id stays that of the connection, because parentIds and frameInputs refer to it. The
  // source, whose type counts here, can be another node.
  const inputs = getConnectedInputs(node, nodes).map(({ source, parentId }) => ({
    id: parentId,
    sourceId: source.id,
    type: source.type,
  }));
  return { mode: resolveVideoMode({ connectedNodes: inputs, videoMode: node.videoMode }), inputs };
}

/** The pictures that a clip is made from, in the order in which they are sent. */
export function picturesInOrder(node: Choices, { mode, inputs }: VideoSetup) {
  const { imageInputNodes: pictures } = classifyInputNodes(inputs);
  // A frame's place can be empty. Dropping it closes the gap, so an end frame without a start is
  // the first picture sent.
  return mode === 'frame-to-frame'
    ? orderFrames(node, pictures).filter((frame) => frame !== undefined)
    : pictures;
}

interface VideoSwitch {
  id: string;
  label: string;
  patch: NodePatch;
}

type Choices = Pick<WorkflowNode, 'frameInputs'>;
type Fed = Choices & Pick<WorkflowNode, 'type' | 'parentIds'>;

/** The other ways in which the same inputs can be used. */
export function getVideoSwitches(node: Fed, setup: VideoSetup): VideoSwitch[] {
  const { mode, inputs } = setup;
  if (mode === 'draft-enhance') return [];
  const { imageInputNodes: images, hasMixedInputs, videoInputCount } = classifyInputNodes(inputs);
  const isSingleClip = inputs.length === 1 && videoInputCount === 1;
  if (isSingleClip) return [nextUseOfClip(mode)];
  if (hasMixedInputs) return [];

  const isReference = mode === 'reference';
  const [first, second] = images;
  if (images.length === 1 && first) {
    // Replaces the whole list, so that a picture that was the end frame becomes the start once it
    // is alone.
    const frameInputs: FrameInput[] = [{ nodeId: first.id, order: 'start' }];
    // In any other mode, the second of two frames may have been removed.
    return mode === 'image-to-video'
      ? [toMode('Reference', { videoMode: 'reference', frameInputs })]
      : [toMode('Start Frame', { videoMode: 'standard', frameInputs })];
  }
  if (images.length !== 2 || !first || !second) return [];
  if (isReference) {
    // Built from the current order and not from older frameInputs, which may name pictures that
    // are no longer connected.
    const frameInputs = asFrames([first.id, second.id]);
    return [toMode('Frame to Frame', { videoMode: 'frame-to-frame', frameInputs })];
  }
  if (mode !== 'frame-to-frame') return [];
  return [
    {
      id: 'places',
      label: 'Switch Places',
      patch: swapShownInputs(node, setup, first.id, second.id) ?? {},
    },
    toMode('References', { videoMode: 'reference' }),
  ];
}

const toMode = (name: string, patch: NodePatch): VideoSwitch => ({
  id: 'mode',
  label: `Switch to ${name}`,
  patch,
});

function nextUseOfClip(mode: ResolvedVideoMode): VideoSwitch {
  // A lone clip goes round in a circle: extend, edit, reference and back to extend, which
  // "standard" resolves to. The id is set after the spread because it must replace the one from
  // toMode.
  const switchTo = (name: string, videoMode: WorkflowNode['videoMode']) => ({
    ...toMode(name, { videoMode }),
    id: 'source',
  });
  if (mode === 'extend') return switchTo('Edit', 'video-edit');
  // By default, a clip that has a clip as input continues it.
  return mode === 'video-edit'
    ? switchTo('Reference', 'reference')
    : switchTo('Extend', 'standard');
}

/**
 * Undefined and empty ids are skipped, so an end can stand without a start. Entries after the
 * second are ignored.
 */
export const asFrames = ([start, end]: readonly (string | undefined)[]): FrameInput[] => [
  ...(start ? [{ nodeId: start, order: 'start' } as const] : []),
  ...(end ? [{ nodeId: end, order: 'end' } as const] : []),
];

/** The changes that exchange two inputs, as the card shows them. */
export function swapShownInputs(node: Fed, setup: VideoSetup, a: string, b: string) {
  const parentIds = swapIds(node.parentIds, a, b);
  const hasFrames = node.type === 'Video' && setup.mode === 'frame-to-frame';
  // Undefined if the two can't be exchanged in parentIds. Outside of frames, the order of the
  // connections is all that counts.
  if (!parentIds || !hasFrames) return parentIds && { parentIds };
  // An empty place is kept as '' so that a lone end stays second. With a and b shown, the swap
  // gives b as start and a as end. If one of the two isn't a frame, the frames stay as they are.
  const shown = orderFrames(node, setup.inputs).map((frame) => frame?.id ?? '');
  return { parentIds, frameInputs: asFrames(swapIds(shown, a, b) ?? shown) };
}

export interface ShownInput extends Pick<VideoInput, 'id' | 'sourceId'> {
  label: string;
}

/** The inputs that a video's card shows, with their purpose. */
export function getShownInputs(node: Choices, { mode, inputs }: VideoSetup): ShownInput[] {
  const { imageInputNodes: images, videoInputNodes: videos } = classifyInputNodes(inputs);
  const name = (input: VideoInput | undefined, label: string) =>
    input ? [{ id: input.id, label }] : [];
  switch (mode) {
    case 'text-to-video':
      return [];
    case 'image-to-video':
      return name(images[0], 'Start Frame');
    case 'frame-to-frame': {
      const [start, end] = orderFrames(node, images);
      return [...name(start, 'Start Frame'), ...name(end, 'End Frame')];
    }
    case 'reference': {
      // Keeps the order of the inputs across both kinds and leaves out sounds. An image, a clip
      // and another image become Image 1, Video 1 and Image 2.
      const visual = inputs.filter((input) => images.includes(input) || videos.includes(input));
      return visual.map((input) => {
        const [kind, same] = images.includes(input) ? ['Image', images] : ['Video', videos];
        return { id: input.id, label: `${kind} ${same.indexOf(input) + 1}` };
      });
    }
    // Modes such as extend and draft-enhance work on one clip, so just the first is shown.
    default:
      return name(videos[0], mode === 'video-edit' ? 'Edit Source' : 'Source Video');
  }
}
