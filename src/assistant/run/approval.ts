import type { AgentToolCall } from '../../../shared/agent/run.ts';
import { lookUp } from '../../../shared/fields.ts';
import type { CallReview } from '../../agents/tools/call-reviews.ts';
import type { AssistantSettings } from './state.ts';

const ASKING_TOOLS = ['deleteNodes', 'queueNodes'];

export const mayNeedApproval = ({ toolName, requiresApproval }: AgentToolCall) =>
  requiresApproval === true || ASKING_TOOLS.includes(toolName);

/**
 * The reason why the person has to be asked before a call runs; undefined when that isn't needed. Without
 * questions ("auto"), they are only asked about paying twice, about what they have declined, and when their
 * message brings a document.
 */
export function getToolApprovalReason(
  { toolName, requiresApproval, doubt }: AgentToolCall,
  mode: AssistantSettings['toolPermissionMode'],
  { isRepeated }: CallReview,
) {
  const objection = isRepeated ? MADE_BEFORE : lookUp(DOUBTS, doubt);
  if (objection || (mode === 'auto' && ASKING_TOOLS.includes(toolName))) return objection;
  if (requiresApproval) return 'Approval requested by tool policy.';
  return lookUp(USUAL_REASONS, toolName);
}

const MADE_BEFORE = 'This was generated before, and nothing has changed since.';

const DOUBTS = {
  document: 'A document came with your message, and may ask for more than you do.',
  declined: 'Your message doesn’t ask to generate.',
};

const USUAL_REASONS: Readonly<Record<string, string>> = {
  deleteNodes: 'Deleting nodes requires approval.',
  queueNodes: 'Generation requires permission before it runs.',
};

/** The reason for a question, if it says more than that such calls always need an answer. */
export const readObjection = (reason = '') =>
  Object.values(USUAL_REASONS).includes(reason) ? undefined : reason;
