import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { assemblePrompt } from '../document/inputs/prompt.ts';
import { trimKindOf } from '../document/inputs/trim-source.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { showsVideoFrame } from '../document/results/video-moment.ts';

/** A frame or a cut is only taken, and a draft or two pictures say enough by themselves. */
const needsNoWords = (node: WorkflowNode) =>
  showsVideoFrame(node) ||
  trimKindOf(node) !== undefined ||
  (node.type === 'Video' &&
    (node.videoMode === 'draft-enhance' ||
      (node.videoModel?.startsWith('kling-') && node.parentIds.length >= 2)));

/** Whether there is anything to generate the node from. */
export const saysEnough = (node: WorkflowNode, nodes: NodeIndex) =>
  assemblePrompt(node, nodes) !== '' || needsNoWords(node);

export const NO_WORDS = 'Cannot generate: missing prompt or valid prompt-providing parent inputs.';
