import {
  isUploadedMediaNode,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { showsVideoFrame } from '../../document/results/video-moment.ts';

const TYPES_WITH_PANEL: readonly NodeType[] = ['Image', 'Video', 'Link'];

/** Whether a card shows something that was brought, not made. */
export const isGiven = (node: WorkflowNode) => isUploadedMediaNode(node) || showsVideoFrame(node);

/** Whether the panel with the prompt and "Generate" opens below this card once it is selected. */
export const hasPromptPanel = (node: WorkflowNode) =>
  TYPES_WITH_PANEL.includes(node.type) &&
  !isGiven(node) &&
  node.videoMode !== 'draft-enhance' &&
  !node.prompt.startsWith('Extract panel #');

/** The height of such a panel with a short prompt, one more line and the gap above it, in pixels of the screen. */
export const PANEL_HEIGHT = 160;

/** The card whose open panel lies above or beside it, since there is no room below. */
export const panelAside: { cardId: string | undefined } = { cardId: undefined };
