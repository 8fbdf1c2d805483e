import type { AgentToolCall } from '../../../shared/agent/run.ts';
import type { AssistantSettings } from './state.ts';

const ASKING_TOOLS = ['deleteNodes', 'queueNodes'];

export const mayNeedApproval = ({ toolName, requiresApproval }: AgentToolCall) =>
  requiresApproval === true || ASKING_TOOLS.includes(toolName);

/**
 * The reason why the person has to be asked before a call runs; undefined when that isn't needed. Without
 * questions ("auto"), they are only asked about what they have declined, and about paying twice.
 */
export function getToolApprovalReason(
  { toolName, requiresApproval, isDeclined }: AgentToolCall,
  mode: AssistantSettings['toolPermissionMode'],
  { isRepeated }: { isRepeated: boolean },
) {
  if (toolName === 'queueNodes') {
    if (isRepeated) return 'Morly has generated this before, and nothing has changed since.';
    if (isDeclined) return 'Your message did not ask to generate.';
  }
  if (mode === 'auto' && ASKING_TOOLS.includes(toolName)) return undefined;
  if (requiresApproval) return 'Approval requested by tool policy.';
  if (toolName === 'deleteNodes') return 'Deleting nodes requires approval.';
  return toolName === 'queueNodes' ? 'Generation requires permission before it runs.' : undefined;
}
