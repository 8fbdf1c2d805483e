/*
 * Turns nodes, log entries and queue jobs into one indented JSON text. Each kind has a summary
 * that picks its fields by name, so a field added to a node, entry or job later stays out until it
 * is listed here. Error messages and comments pass through the redaction on the way. A text that
 * is too long is built anew from fewer log entries until it fits or no entries are left.
 */
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { ApiLogEntry } from '../backend/call-log/entries.ts';
import { redactApiLogValue } from '../backend/call-log/redact.ts';
import type { QueueJob } from './queue-job.ts';

interface RunData {
  /**
   * Must come newest first, because shortening keeps the start of the list.
   */
  logs: readonly ApiLogEntry[];
  nodes?: readonly WorkflowNode[];
  queue?: readonly QueueJob[];
  workflowId?: string;
}

/**
 * The technical data of generations as JSON for a report, without prompts, media or secrets. If the
 * text is longer than allowed, it leaves out the oldest log entries.
 */
export function buildRunDataExport(data: RunData, longest = Number.POSITIVE_INFINITY): string {
  const text = describe(data);
  const { length } = data.logs;
  // Nodes and jobs are never cut, so without log entries the text is returned even if it is too
  // long.
  if (text.length <= longest || length === 0) return text;
  // Keeps the share of entries that matches the excess: 50 entries in a text twice as long as
  // allowed become 25. The factor is below one here, so rounding down removes at least one entry
  // and the recursion ends.
  const logs = data.logs.slice(0, Math.floor((length * longest) / text.length));
  return buildRunDataExport({ ...data, logs }, longest);
}

const describe = ({ logs, nodes = [], queue = [], workflowId }: RunData) =>
  JSON.stringify(
    {
      schemaVersion: 1,
      copiedAt: new Date().toISOString(),
      app: 'Morlavex',
      workflowId: workflowId || undefined,
      nodes: nodes.map(summarizeNodeForRunData),
      runs: logs.map(summarizeApiLogEntryForRunData),
      queue: queue.map(({ nodeId, runId, jobId, status, order, dependencies }) => ({
        nodeId,
        runId,
        jobId,
        status,
        order,
        dependencies,
      })),
    },
    undefined,
    2,
  );

function summarizeNodeForRunData(node: WorkflowNode) {
  // What a finished generation reports comes before what a failure reports, and the node's own
  // settings come last, since they may have changed after the run.
  const { providerGeneration: made, generationErrorDetails: failure } = node;
  return {
    id: node.id,
    title: node.title,
    nodeType: node.type,
    status: node.status,
    generationType: node.videoMode,
    provider: made?.providerId || failure?.providerId,
    model: made?.modelId || failure?.modelId || node.imageModel || node.videoModel || node.model,
    providerTaskId: made?.providerTaskId,
    providerTaskKind: made?.providerTaskKind,
    interactionId: made?.interactionId,
    runId: failure?.runId,
    jobId: failure?.jobId,
    failedAt: failure?.failedAt,
    errorCode: failure?.code,
    statusCode: failure?.statusCode,
    error: redact(node.errorMessage),
    settings: {
      aspectRatio: node.aspectRatio,
      resolution: node.resolution,
      duration: node.videoDuration,
      variations: node.variationCount,
      generateAudio: node.generateAudio,
    },
    inputs: {
      parents: node.parentIds?.length ?? 0,
      references: node.generationInputs?.length ?? 0,
    },
  };
}

/**
 * The request payload holds the prompt, so it isn't among the fields taken.
 */
function summarizeApiLogEntryForRunData(entry: ApiLogEntry) {
  const { id, timestamp, operation, type, model, outcome, status, durationMs } = entry;
  const { workflowId, nodeId, runId, jobId, settings } = entry;
  return {
    id,
    timestamp,
    operation,
    type,
    provider: entry.providerName || entry.providerId,
    model,
    outcome,
    status,
    durationMs,
    workflowId,
    nodeId,
    runId,
    jobId,
    settings,
    comment: redact(entry.comment),
    error: redact(entry.error),
    transport: transportOf(entry.url),
  };
}

const redact = (text: unknown) => (typeof text === 'string' ? redactApiLogValue(text) : undefined);

/**
 * The address of a request without its host and query. Requests to the shell keep their full
 * address.
 */
function transportOf(url: string) {
  if (url.startsWith('ipc://')) return url;
  // The base address serves to parse a bare path and doesn't show in the result. Parsing gives
  // null for a broken address instead of throwing, and then everything before the first question
  // mark is told.
  return URL.parse(url, 'http://localhost')?.pathname ?? url.split('?', 1)[0];
}
