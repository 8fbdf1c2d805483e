/*
 * Runs the tool calls of outside agents. Names in CANVAS_FREE_TOOLS go straight to the backend and
 * may overlap; other calls join one promise chain and are compared, when their turn comes, with
 * the account and canvas revision noted on arrival. Expected refusals travel as outcomes whose ok
 * is not true, while a broken precondition is thrown as a Failure and becomes an error result at
 * the end of the chain.
 */
import { SERVER_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import { Failure } from '../../../shared/failure.ts';
import { sentenceOf } from '../../../shared/failure-text.ts';
import type { McpOutcome } from '../../../shared/mcp/types.ts';
import {
  type CanvasCall,
  createBackendCalls,
  DISABLED,
  describeLateFailure,
  identifyCanvas,
  type ToolCallServices,
} from './backend-calls.ts';
import { readMcpImages } from './image-previews.ts';
import type { CallTool } from './mcp-server.ts';
import { type McpContent, toResult } from './tool-result.ts';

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

/** Handles the tool calls of other agents: each goes to the page, to the backend, or to both. */
export function createToolCalls(services: ToolCallServices): CallTool {
  const { canvas, getAccountId, isStopped } = services;
  const backend = createBackendCalls(services);
  // The tail of the queue. It belongs to one createToolCalls result, so calls are kept in order
  // only if they share the same returned callTool.
  let line: Promise<unknown> = Promise.resolve();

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
    // Reading the files takes time in which the user may switch canvas, so the canvas is
    // identified once more before any pixels are added to the answer.
    const still = await identifyCanvas(canvas, call, String(outcome.workflowId));
    if (still.ok !== true) return toResult(still);
    return { ...result, content: [...result.content, ...previews] };
  }

  // Leaves out the revision, which is compared only once, before a call starts.
  const hasConnectionChanged = ({ accountId }: CanvasCall) =>
    getAccountId() !== accountId || isStopped();

  async function runOnCanvas(call: CanvasCall): Promise<McpOutcome> {
    const { name, input, clientId, accountId, signal } = call;
    if (isStopped()) throw new Failure(DISABLED);
    if (signal.aborted) throw new Failure('MCP request cancelled before execution.');
    // A call may have waited behind others for long. If the account or revision moved meanwhile,
    // it is refused before it reaches the page.
    if (getAccountId() !== accountId || canvas.revision() !== call.revision) {
      throw new Failure(
        'MCP connection or account changed while waiting. Read getCanvas before retrying.',
      );
    }
    // For a plain read the first answer is already the result. Other tools first learn which
    // canvas is open.
    const isPlainRead = PLAIN_READS.includes(name);
    const open = isPlainRead
      ? await canvas.requestCanvas({ ...call, toolName: name }, signal)
      : await identifyCanvas(canvas, call, call.workflowId);
    if (open.ok !== true) return open;
    if (signal.aborted) throw new Failure('MCP request cancelled.');
    if (getAccountId() !== accountId) {
      throw new Failure('The signed-in account changed. Read getCanvas again.');
    }
    if (isPlainRead) return open;

    const workflowId = String(open.workflowId);
    const refusal = await backend.refuseWhileAssistantWorks(call, workflowId);
    if (refusal) return refusal;
    // The last point at which a call is simply dropped. After the tool has run, a change of
    // account goes through describeLateFailure with the outcome, as something may already have
    // happened.
    if (hasConnectionChanged(call) || signal.aborted) {
      throw new Failure('MCP request cancelled or account changed. Read getCanvas again.');
    }
    const isForBackend = SERVER_EXECUTED_TOOLS.has(name) || name === 'getProjectState';
    const outcome = isForBackend
      ? await backend.runForCanvas(call, workflowId)
      : await canvas.requestCanvas({ toolName: name, input, workflowId, clientId }, signal);
    const told =
      name === 'queueNodes' ? await backend.followQueue(call, workflowId, outcome) : outcome;
    if (!hasConnectionChanged(call)) return told;
    const error = 'MCP connection or account changed. Read getCanvas before retrying.';
    return describeLateFailure(name, told, error);
  }

  const callTool: CallTool = async (name, args, { signal }) => {
    if (CANVAS_FREE_TOOLS.includes(name)) {
      const outcome = await backend
        .run(name, args, signal)
        .catch((error): McpOutcome => ({ ok: false, error: sentenceOf(error) }));
      return toResult(outcome, false);
    }
    // Takes the canvas fields out, so that input holds only the tool's own arguments.
    const { workflowId, clientId, ...input } = args as Record<string, unknown> & CanvasCall;
    const standing = { accountId: getAccountId(), revision: canvas.revision() };
    const call = { name, input, workflowId, clientId, ...standing, signal };
    // One call at a time, so that each sees the changes of those before it.
    const answer = line.then(() => callCanvasTool(call)).catch(describeFailure);
    // Failures were turned into results just before, so the tail resolves and one failed call does
    // not make the following ones fail.
    line = answer;
    return answer;
  };
  return callTool;
}

function describeFailure(error: unknown) {
  const fallback = 'MCP tool failed. Read getCanvas before retrying a mutation.';
  return toResult({ ok: false, error: sentenceOf(error, fallback) });
}
