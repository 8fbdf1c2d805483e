import { parseExecutionIntent } from '../../../shared/agent/execution-intent.ts';
import type { AgentRunEvent, AgentToolResult } from '../../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { fieldsOf, listOf } from '../../../shared/fields.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

/**
 * Whether to remind the model to generate what it has made or changed. Some models stop before that,
 * although the user ordered it.
 */
export function isGenerationForgotten({ events, message, toolResults }: AgentRunRecord) {
  if (parseExecutionIntent(message) !== 'generate') return false;
  const answers = [...toolResults.values()];
  const isDeclined = answers.some(
    (result) => result.toolName === 'queueNodes' && isUserRejectedResult(result),
  );
  const lastOrder = events.findLastIndex(
    (event) => event.type === 'tool_call' && event.toolName === 'queueNodes',
  );
  return (
    !isDeclined &&
    events.slice(lastOrder + 1).some((event) => changesGeneratedNode(event, toolResults))
  );
}

/** Whether the call has created an image or video node, or changed more than the title of one. */
function changesGeneratedNode(event: AgentRunEvent, results: ReadonlyMap<string, AgentToolResult>) {
  if (event.type !== 'tool_call') return false;
  const { ok, skipped, appliedNodeControls = [] } = results.get(event.toolCallId) ?? { ok: false };
  if (!ok || skipped || appliedNodeControls.length === 0) return false;
  if (event.toolName !== 'updateNodes') return event.toolName === 'createNodes';
  return listOf(fieldsOf(event.input).updates)
    .map(fieldsOf)
    .some(({ target, patch }) => {
      const { nodeId } = fieldsOf(target);
      const isMade = appliedNodeControls.some((node) => node.nodeId === nodeId);
      return isMade && Object.keys(fieldsOf(patch)).some((field) => field !== 'title');
    });
}
