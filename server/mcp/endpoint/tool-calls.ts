import { randomUUID } from 'node:crypto';
import { SERVER_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import { sanitizeUntrustedErrorMessage } from '../../../shared/browser-safe-error.ts';
import { Failure, messageOf } from '../../../shared/failure.ts';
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
  /** Empty when nobody is signed in. */
  getAccountId(): string;
  callBackend(request: McpBackendToolRequest, signal: AbortSignal): Promise<McpOutcome>;
  isStopped(): boolean;
}

/** They need no canvas, and any number may run beside one another. */
const CANVAS_FREE_TOOLS = [
  'listGenerationModels',
  'generateMedia',
  'getGeneration',
  'getQueueRun',
  'waitForQueueRun',
];
/** The window's first answer is all that they ask for. */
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

/** Decides for each call of an outside agent who answers it. */
export function createToolCalls(services: ToolCallServices): CallTool {
  const { canvas, getAccountId, callBackend, isStopped } = services;
  let line: Promise<unknown> = Promise.resolve();

  async function callAtOnce(toolName: string, input: Record<string, unknown>, signal: AbortSignal) {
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

  async function callInTurn(call: CanvasCall) {
    const { name, signal } = call;
    const outcome = await runOnCanvas(call);
    const result = toResult(outcome);
    if (name !== 'readImageNodes' || outcome.ok !== true || !Array.isArray(outcome.images)) {
      return result;
    }
    const previews: McpContent[] = await readMcpImages(outcome.images, services.libraryDir);
    if (hasLeft(call) || signal.aborted) throw new Failure('MCP connection or account changed.');
    const still = await identify(call, String(outcome.workflowId));
    if (still.ok !== true) return toResult(still);
    return { ...result, content: [...result.content, ...previews] };
  }

  const hasLeft = ({ accountId }: CanvasCall) => getAccountId() !== accountId || isStopped();

  const identify = ({ clientId, signal }: CanvasCall, workflowId?: string) =>
    canvas.request({ toolName: 'getCanvasIdentity', input: {}, workflowId, clientId }, signal);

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
      ? await canvas.request({ ...call, toolName: name }, signal)
      : await identify(call, call.workflowId);
    if (open.ok !== true) return open;
    if (signal.aborted) throw new Failure('MCP request cancelled.');
    if (getAccountId() !== accountId) {
      throw new Failure('The signed-in account changed. Read getCanvas again.');
    }
    if (isPlainRead) return open;

    const workflowId = String(open.workflowId);
    const refusal = await findBusy(call, workflowId);
    if (refusal) return refusal;
    if (hasLeft(call) || signal.aborted) {
      throw new Failure('MCP request cancelled or account changed. Read getCanvas again.');
    }
    const isForBackend = SERVER_EXECUTED_TOOLS.has(name) || name === 'getProjectState';
    const outcome = isForBackend
      ? await runInBackend(call, workflowId)
      : await canvas.request({ toolName: name, input, workflowId, clientId }, signal);
    const told = name === 'queueNodes' ? await followQueue(call, workflowId, outcome) : outcome;
    if (!hasLeft(call)) return told;
    const error = 'MCP connection or account changed. Read getCanvas before retrying.';
    return failAfterwards(name, told, error);
  }

  /** The assistant has a canvas for itself while it works, also one that is about to be opened. */
  async function findBusy({ name, input, accountId, signal }: CanvasCall, workflowId: string) {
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
      const details = await canvas.request(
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
      (error): McpOutcome => ({ ok: false, error: messageOf(error) }),
    );
    return still.ok === true ? outcome : failAfterwards(toolName, outcome, still.error);
  }

  /** Notes who may ask how the queued nodes come along. They are being made and paid for in any case. */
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
      const outcome = await callAtOnce(name, args, signal).catch(
        (error): McpOutcome => ({ ok: false, error: messageOf(error) }),
      );
      return toResult(outcome, false);
    }
    const { workflowId, clientId, ...input } = args as Record<string, unknown> & CanvasCall;
    const standing = { accountId: getAccountId(), revision: canvas.revision() };
    const call = { name, input, workflowId, clientId, ...standing, signal };
    // One at a time: each sees what the ones before it have done.
    const answer = line.then(() => callInTurn(call)).catch(describeFailure);
    line = answer;
    return answer;
  };
  return callTool;
}

/** Whoever doesn't hear that something was done may do it, and pay for it, once more. */
function failAfterwards(toolName: string, outcome: McpOutcome, error?: string): McpOutcome {
  const isChange = !MCP_READ_TOOLS.has(toolName) && !MEDIA_FIELDS[toolName];
  const isApplied = outcome.applied === true || (outcome.ok === true && isChange);
  const { queueRunId, createdNodeIds, created, projectId } = outcome;
  const done = { applied: true, queueRunId, createdNodeIds, created, projectId };
  return { ok: false, ...(isApplied && done), error };
}

function findMedia(
  toolName: string,
  { resultUrl, resultUrls, lastFrame, carouselIndex = 0 }: McpNodeOutput,
) {
  if (toolName === 'analyze_video') return resultUrl;
  return resultUrls?.[carouselIndex] || resultUrl || lastFrame;
}

function describeFailure(error: unknown) {
  const fallback = 'MCP tool failed. Read getCanvas before retrying a mutation.';
  const message = sanitizeUntrustedErrorMessage(messageOf(error), { fallback });
  return toResult({ ok: false, error: message });
}
