import { randomUUID } from 'node:crypto';
import { Failure } from '../../../shared/failure.ts';
import { sentenceOf } from '../../../shared/failure-text.ts';
import type { McpNodeOutput } from '../../../shared/mcp/canvas-projections.ts';
import type { McpBackendToolRequest, McpOutcome } from '../../../shared/mcp/types.ts';
import { ACCOUNT_CHANGED } from '../tools/owner.ts';
import type { CanvasRequests } from './canvas-requests.ts';
import { MCP_READ_TOOLS } from './tool-catalogue.ts';

export interface ToolCallServices {
  canvas: CanvasRequests;
  libraryDir: string;
  /** The account that is signed in, or an empty text. */
  getAccountId(): string;
  callBackend(request: McpBackendToolRequest, signal: AbortSignal): Promise<McpOutcome>;
  isStopped(): boolean;
}

const MEDIA_FIELDS: Record<string, string> = { read_image: 'imageUrl', analyze_video: 'videoUrl' };
const TRACKING_MS = 5000;
export const DISABLED = 'Morlavex MCP is disabled.';

export interface CanvasCall {
  name: string;
  input: Record<string, unknown>;
  workflowId?: string;
  clientId?: string;
  accountId: string;
  revision: number;
  signal: AbortSignal;
}

/** Asks the page which canvas is open, to check that it is still the one of the call. */
export const identifyCanvas = (
  canvas: CanvasRequests,
  { clientId, signal }: CanvasCall,
  workflowId?: string,
) =>
  canvas.requestCanvas({ toolName: 'getCanvasIdentity', input: {}, workflowId, clientId }, signal);

/** The parts of other agents' tool calls that the backend does. */
export function createBackendCalls({
  canvas,
  getAccountId,
  callBackend,
  isStopped,
}: ToolCallServices) {
  return {
    /** Runs a tool that needs no canvas. */
    async run(toolName: string, input: Record<string, unknown>, signal: AbortSignal) {
      if (isStopped()) throw new Failure(DISABLED);
      signal.throwIfAborted();
      const accountId = getAccountId();
      const request = { toolName, input, accountId, toolCallId: randomUUID() };
      const outcome = await callBackend(request, signal);
      if (getAccountId() === accountId) return outcome;
      return {
        ok: false,
        error: ACCOUNT_CHANGED,
        ...(outcome.jobId !== undefined && { jobId: outcome.jobId, accepted: true }),
      };
    },

    /**
     * Refuses a change while the assistant works on this canvas or on the one that is to be opened.
     */
    async refuseWhileAssistantWorks(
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
    },

    /** Runs a tool of the backend for the open canvas. */
    async runForCanvas(call: CanvasCall, workflowId: string): Promise<McpOutcome> {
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
      const request = {
        toolName,
        input: { ...input, ...media },
        workflowId,
        accountId,
        toolCallId,
      };
      const outcome = await callBackend(request, signal);
      const still = await identifyCanvas(canvas, call, workflowId).catch(
        (error): McpOutcome => ({ ok: false, error: sentenceOf(error) }),
      );
      return still.ok === true ? outcome : describeLateFailure(toolName, outcome, still.error);
    },

    /**
     * Stores that this agent may ask about the queue run. The nodes are generated even if storing
     * fails.
     */
    async followQueue(
      { clientId, accountId }: CanvasCall,
      workflowId: string,
      outcome: McpOutcome,
    ): Promise<McpOutcome> {
      const { queueRunId, queuedNodeIds } = outcome;
      if (!queueRunId || !Array.isArray(queuedNodeIds) || queuedNodeIds.length === 0)
        return outcome;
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
    },
  };
}

/**
 * A failure after the change was made. It says what was applied, so that the agent doesn't do and
 * pay for it again.
 */
export function describeLateFailure(
  toolName: string,
  outcome: McpOutcome,
  error?: string,
): McpOutcome {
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
