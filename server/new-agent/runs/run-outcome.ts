/*
 * Works out from a run's events what went wrong and puts it into words for the person. The events
 * are read in order and a later one replaces an earlier one, per tool for tool failures and per
 * node for generations. buildPostToolFallbackText prefers a tool failure, then failed generations,
 * then the latest successful tool summary.
 */
import {
  buildAgentToolNodeLabels,
  extendAgentToolNodeLabels,
} from '../../../shared/agent/agent-node-labels.ts';
import type { AgentToolResult, GenerationEvidence } from '../../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { sentenceOf } from '../../../shared/failure-text.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

/** The most failed generations that are named one by one. */
const MOST_NAMED = 5;

/** The latest failure of each tool that hasn't succeeded since. */
export function getUnresolvedToolFailures({ events }: AgentRunRecord): AgentToolResult[] {
  const failures = new Map<string, AgentToolResult>();
  for (const event of events) {
    // A result that the person rejected, or a call skipped as needless, neither counts as a
    // failure nor clears an earlier one.
    if (event.type !== 'tool_result' || isUserRejectedResult(event.result)) continue;
    if (event.result.skipped === 'needless') continue;
    // If createNodes fails and later succeeds, its entry is gone. If it fails twice, the second
    // error takes the place of the first.
    if (event.result.ok) failures.delete(event.toolName);
    else failures.set(event.toolName, event.result);
  }
  return [...failures.values()];
}

export const toolFailureMessage = ({ error }: AgentToolResult) =>
  sentenceOf(error, 'A canvas tool failed.');

/** The final message for a run whose model has called tools and then said nothing. */
export function buildPostToolFallbackText(
  run: AgentRunRecord,
  [failure]: readonly AgentToolResult[],
) {
  if (failure) return `I hit a tool error: ${sentence(toolFailureMessage(failure))}`;
  const missing = describeFailedGenerations(run);
  if (missing.length > 0) return ['Not everything could be generated.', ...missing].join(' ');
  const summary = run.workflowAgentState.evidence.latestToolSummaries.findLast(
    ({ ok }) => ok,
  )?.summary;
  return `Done. ${sentence(summary || 'The canvas tool results are recorded')}`;
}

/** A sentence for each node whose latest generation in this run has failed. */
export function describeFailedGenerations({ events, canvasContext, toolResults }: AgentRunRecord) {
  let labels = buildAgentToolNodeLabels(canvasContext);
  const latest = new Map<string, GenerationEvidence['jobs'][number]>();
  for (const event of events) {
    if (event.type === 'tool_call') {
      // Nodes made during the run aren't in the labels of its canvas context, so each tool call
      // adds its own.
      labels = extendAgentToolNodeLabels(labels, event, toolResults.get(event.toolCallId));
    } else if (event.type === 'generation_observed') {
      // A node that failed and was then generated again counts only with its newest job.
      for (const job of event.jobs) latest.set(job.nodeId, job);
    }
  }
  return [...latest.values()]
    .filter(({ status }) => status === 'failed' || status === 'blocked')
    .slice(0, MOST_NAMED)
    .map(({ nodeId, error }) => {
      const name = labels.get(nodeId)?.label;
      return `${name ? `"${name}"` : 'One node'}: ${sentence(error || 'The generation has failed')}`;
    });
}

/**
 * Adds a full stop only where there is none, so "No credit" and "No credit." read the same.
 */
const sentence = (text: string) => (text.endsWith('.') ? text : `${text}.`);
