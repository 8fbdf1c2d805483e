import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { assemblePrompt } from '../document/inputs/prompt.ts';
import { trimKindOf } from '../document/inputs/trim-source.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { showsVideoFrame } from '../document/results/video-moment.ts';

/** Video frames, trims, drafts, and Kling clips between two pictures work without a prompt. */
const needsNoPrompt = (node: WorkflowNode) =>
  showsVideoFrame(node) ||
  trimKindOf(node) !== undefined ||
  (node.type === 'Video' &&
    (node.videoMode === 'draft-enhance' ||
      (node.videoModel?.startsWith('kling-') && node.parentIds.length >= 2)));

/** Whether the node has a prompt, also from connected nodes, or needs none. */
export const hasRequiredPrompt = (node: WorkflowNode, nodes: NodeIndex) =>
  assemblePrompt(node, nodes) !== '' || needsNoPrompt(node);

export const MISSING_PROMPT = {
  message: 'Cannot generate: missing prompt or valid prompt-providing parent inputs.',
  action: 'Write what you want to see, or connect a text.',
};
