import { randomUUID } from 'node:crypto';
import { SERVER_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import { Failure } from '../../../shared/failure.ts';
import { sentenceOf } from '../../../shared/failure-text.ts';
import type { McpNodeOutput } from '../../../shared/mcp/canvas-projections.ts';
import type { McpBackendToolRequest, McpOutcome } from '../../../shared/mcp/types.ts';
import type { CanvasRequests } from './canvas-requests.ts';
import { readMcpImages } from './image-previews.ts';
import type { CallTool } from './mcp-server.ts';
import { MCP_READ_TOOLS } from './tool-catalogue.ts';
import { type McpContent, toResult } from './tool-result.ts';

export interface ToolCallServices {
  canvas: CanvasRequests;
  libraryDir: string;
  /** The account that is signed in, or an empty text. */
  getAccountId(): string;
  callBackend(request: McpBackendToolRequest, signal: AbortSignal): Promise<McpOutcome>;
  isStopped(): boolean;
}

/** Tools that need no canvas and may run at the same time. */
const CANVAS_FREE_TOOLS = [
  'listGenerationModels',
  'generateMedia',
  'getGeneration',
  'getQueueRun',
  'waitForQueueRun',
];
/** Tools that only read from the page, so that its first answer is the result. */
const PLAIN_READS = ['getCanvas', 'listProjects'];
const MEDIA_FIELDS: Record<string, string> = { read_image: 'imageUrl', analyze_video: 'videoUrl' };
const TRACKING_MS = 5000;
const DISABLED = 'Morlavex MCP is disabled.';

interface CanvasCall {
  name: string;
  input: Record<string, unknown>;
  workflowId?: string;
  clientId?: string;
  accountId: string;
  revision: number;
  signal: AbortSignal;
}

/** Handles the tool calls of other agents: each goes to the page, to the backend, or to both. */
export function createToolCalls(services: ToolCallServices): CallTool {
  const { canvas, getAccountId, callBackend, isStopped } = services;
  let line: Promise<unknown> = Promise.resolve();

  async function callBackendTool(
    toolName: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ) {
    if (isStopped()) throw new Failure(DISABLED);
    signal.throwIfAborted();
    const accountId = getAccountId();
    const request = { toolName, input, accountId, toolCallId: randomUUID() };
    const outcome = await callBackend(request, signal);
    if (getAccountId() === accountId) return outcome;
    return {
      ok: false,
      error:
        'The signed-in account changed. Return to the original account and reuse the same requestId to recover the generation.',
      ...(outcome.jobId !== undefined && { jobId: outcome.jobId, accepted: true }),
    };
  }

  async function callCanvasTool(call: CanvasCall) {
    const { name, signal } = call;
    const outcome = await runOnCanvas(call);
    const result = toResult(outcome);
    if (name !== 'readImageNodes' || outcome.ok !== true || !Array.isArray(outcome.images)) {
      return result;
    }
    const previews: McpContent[] = await readMcpImages(outcome.images, services.libraryDir);
    if (hasConnectionChanged(call) || signal.aborted)
      throw new Failure('MCP connection or account changed.');
    const still = await identify(call, String(outcome.workflowId));
    if (still.ok !== true) return toResult(still);
    return { ...result, content: [...result.content, ...previews] };
  }

  const hasConnectionChanged = ({ accountId }: CanvasCall) =>
    getAccountId() !== accountId || isStopped();

  const identify = ({ clientId, signal }: CanvasCall, workflowId?: string) =>
    canvas.requestCanvas(
      { toolName: 'getCanvasIdentity', input: {}, workflowId, clientId },
      signal,
    );

  async function runOnCanvas(call: CanvasCall): Promise<McpOutcome> {
    const { name, input, clientId, accountId, signal } = call;
    if (isStopped()) throw new Failure(DISABLED);
    if (signal.aborted) throw new Failure('MCP request cancelled before execution.');
    if (getAccountId() !== accountId || canvas.revision() !== call.revision) {
      throw new Failure(
        'MCP connection or account changed while waiting. Read getCanvas before retrying.',
      );
    }
    const isPlainRead = PLAIN_READS.includes(name);
    const open = isPlainRead
      ? await canvas.requestCanvas({ ...call, toolName: name }, signal)
      : await identify(call, call.workflowId);
    if (open.ok !== true) return open;
    if (signal.aborted) throw new Failure('MCP request cancelled.');
    if (getAccountId() !== accountId) {
      throw new Failure('The signed-in account changed. Read getCanvas again.');
    }
    if (isPlainRead) return open;

    const workflowId = String(open.workflowId);
    const refusal = await refuseWhileAssistantWorks(call, workflowId);
    if (refusal) return refusal;
    if (hasConnectionChanged(call) || signal.aborted) {
      throw new Failure('MCP request cancelled or account changed. Read getCanvas again.');
    }
    const isForBackend = SERVER_EXECUTED_TOOLS.has(name) || name === 'getProjectState';
    const outcome = isForBackend
      ? await runInBackend(call, workflowId)
      : await canvas.requestCanvas({ toolName: name, input, workflowId, clientId }, signal);
    const told = name === 'queueNodes' ? await followQueue(call, workflowId, outcome) : outcome;
    if (!hasConnectionChanged(call)) return told;
    const error = 'MCP connection or account changed. Read getCanvas before retrying.';
    return describeLateFailure(name, told, error);
  }

  /**
   * Refuses a change while the assistant works on this canvas or on the one that is to be opened.
   */
  async function refuseWhileAssistantWorks(
    { name, input, accountId, signal }: CanvasCall,
    workflowId: string,
  ) {
    if (MCP_READ_TOOLS.has(name)) return undefined;
    const { projectId } = input;
    const isElsewhere = name === 'openProject' && projectId !== workflowId;
    for (const id of [workflowId, ...(isElsewhere ? [String(projectId)] : [])]) {
      const request = { toolName: 'checkBusy', workflowId: id, accountId };
      const answer = await callBackend(request, signal);
      if (answer.ok !== true) return answer;
    }
    return undefined;
  }

  async function runInBackend(call: CanvasCall, workflowId: string): Promise<McpOutcome> {
    const { name: toolName, input, accountId, signal } = call;
    const field = MEDIA_FIELDS[toolName];
    let media = {};
    if (field && input.nodeId) {
      const details = await canvas.requestCanvas(
        {
          toolName: 'getNodeDetails',
          input: { nodeIds: [input.nodeId] },
          workflowId,
          clientId: call.clientId,
        },
        signal,
      );
      if (details.ok !== true) return details;
      const [output] = (details.outputs ?? []) as McpNodeOutput[];
      const url = input[field] || (output && findMedia(toolName, output));
      if (!url) throw new Failure('This node has no media output.');
      media = { [field]: url };
    }
    const toolCallId = randomUUID();
    const request = { toolName, input: { ...input, ...media }, workflowId, accountId, toolCallId };
    const outcome = await callBackend(request, signal);
    const still = await identify(call, workflowId).catch(
      (error): McpOutcome => ({ ok: false, error: sentenceOf(error) }),
    );
    return still.ok === true ? outcome : describeLateFailure(toolName, outcome, still.error);
  }

  /**
   * Stores that this agent may ask about the queue run. The nodes are generated even if storing
   * fails.
   */
  async function followQueue(
    { clientId, accountId }: CanvasCall,
    workflowId: string,
    outcome: McpOutcome,
  ): Promise<McpOutcome> {
    const { queueRunId, queuedNodeIds } = outcome;
    if (!queueRunId || !Array.isArray(queuedNodeIds) || queuedNodeIds.length === 0) return outcome;
    const input = { queueRunId, queuedNodeIds, clientId };
    const request = { toolName: 'trackQueueRun', input, workflowId, accountId };
    const isTracked = await callBackend(request, AbortSignal.timeout(TRACKING_MS)).then(
      ({ ok }) => ok === true,
      () => false,
    );
    return {
      ...outcome,
      accepted: true,
      terminal: false,
      status: 'queued',
      nextTool: 'waitForQueueRun',
      ...(!isTracked && {
        trackingAvailable: false,
        warning:
          'Generation was accepted but completion tracking could not be saved. Do not queue again; inspect the canvas in Morlavex.',
      }),
    };
  }

  const callTool: CallTool = async (name, args, { signal }) => {
    if (CANVAS_FREE_TOOLS.includes(name)) {
      const outcome = await callBackendTool(name, args, signal).catch(
        (error): McpOutcome => ({ ok: false, error: sentenceOf(error) }),
      );
      return toResult(outcome, false);
    }
    const { workflowId, clientId, ...input } = args as Record<string, unknown> & CanvasCall;
    const standing = { accountId: getAccountId(), revision: canvas.revision() };
    const call = { name, input, workflowId, clientId, ...standing, signal };
    // One call at a time, so that each sees the changes of those before it.
    const answer = line.then(() => callCanvasTool(call)).catch(describeFailure);
    line = answer;
    return answer;
  };
  return callTool;
}

/**
 * A failure after the change was made. It says what was applied, so that the agent doesn't do and
 * pay for it again.
 */
function describeLateFailure(toolName: string, outcome: McpOutcome, error?: string): McpOutcome {
  const isChange = !MCP_READ_TOOLS.has(toolName) && !MEDIA_FIELDS[toolName];
  const isApplied = outcome.applied === true || (outcome.ok === true && isChange);
  const { queueRunId, createdNodeIds, created, projectId } = outcome;
  const done = { applied: true, queueRunId, createdNodeIds, created, projectId };
  return { ok: false, ...(isApplied && done), error };
}

function findMedia(
  toolName: string,
  { selectedVideoFrameUrl, resultUrl, resultUrls, lastFrame, carouselIndex = 0 }: McpNodeOutput,
) {
  if (toolName === 'analyze_video') return resultUrl;
  const shown = selectedVideoFrameUrl || resultUrls?.[carouselIndex] || resultUrl;
  // Of a clip, its last frame is the only picture.
  return lastFrame && (!shown || shown.includes('/videos/')) ? lastFrame : shown;
}

function describeFailure(error: unknown) {
  const fallback = 'MCP tool failed. Read getCanvas before retrying a mutation.';
  return toResult({ ok: false, error: sentenceOf(error, fallback) });
}
