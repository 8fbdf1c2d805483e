import type { AgentToolResult } from '../../../shared/agent/run.ts';
import { sentenceOf } from '../../../shared/failure-text.ts';
import { isUserRejectedToolResult } from '../step/tool-evidence.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

/** The latest failure of each tool that hasn't succeeded since. */
export function getUnresolvedToolFailures({ events }: AgentRunRecord): AgentToolResult[] {
  const failures = new Map<string, AgentToolResult>();
  for (const event of events) {
    if (event.type !== 'tool_result' || isUserRejectedToolResult(event.result)) continue;
    if (event.result.ok) failures.delete(event.toolName);
    else failures.set(event.toolName, event.result);
  }
  return [...failures.values()];
}

export const toolFailureMessage = ({ error }: AgentToolResult) =>
  sentenceOf(error, 'A canvas tool failed.');

/** The final message for a run whose model has called tools and then said nothing. */
export function buildPostToolFallbackText(
  { workflowAgentState }: AgentRunRecord,
  [failure]: readonly AgentToolResult[],
) {
  if (failure) return `I hit a tool error: ${sentence(toolFailureMessage(failure))}`;
  const summary = workflowAgentState.evidence.latestToolSummaries.at(-1)?.summary;
  return `Done. ${sentence(summary || 'The canvas tool results are recorded')}`;
}

const sentence = (text: string) => (text.endsWith('.') ? text : `${text}.`);
