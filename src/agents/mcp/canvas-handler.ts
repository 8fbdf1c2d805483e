/*
 * Answers one MCP canvas request at a time. It turns away expired requests, notes which account
 * and project are open, and routes the request by tool name to listing, reading, focusing,
 * switching or editing. That noted place travels along as `start`, and `check` compares it with
 * the window again after a wait, since the person may go on working meanwhile. The editor's tools
 * per client and `last` outlive a request, so the caller has to wait for one answer before handing
 * in the next request.
 */
import { FRONTEND_EXECUTED_TOOL_NAMES } from '../../../shared/agent/tool-names.ts';
import { Failure } from '../../../shared/failure.ts';
import {
  type McpNodeOutput,
  projectMcpCanvas,
  projectMcpCapabilities,
  projectMcpNodeDetails,
} from '../../../shared/mcp/canvas-projections.ts';
import type { McpCanvasRequest, McpOutcome } from '../../../shared/mcp/types.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { McpCanvasWindow } from './canvas-window.ts';
import { createCanvasEditor } from './edit-canvas.ts';
import {
  anotherCanvas,
  type CheckedRequest,
  checkPlace,
  findPlace,
  hasExpired,
  type Place,
} from './request-checks.ts';
import { switchProject } from './switch-project.ts';

/**
 * A name that is neither in this list nor a listing, reading or switching tool is refused before
 * it can reach the editor.
 */
const MCP_CANVAS_TOOLS: readonly string[] = [...FRONTEND_EXECUTED_TOOL_NAMES, 'focusNodes'];
const DEFAULT_PAGE = { offset: 0, limit: 50 };

/** Handles the requests of outside agents for the open canvas, one at a time. */
export function createMcpCanvasHandler(window: McpCanvasWindow) {
  const { canvas, project } = window;
  // Starts empty, so the first request from a signed-in account counts as a change of place.
  let last: Place = {};
  const editor = createCanvasEditor(window);

  return async function handle(request: McpCanvasRequest): Promise<McpOutcome> {
    if (hasExpired(request)) {
      throw new Failure(
        'MCP request expired before execution. Read getCanvas before trying again.',
      );
    }
    const start = findPlace(window);
    // What the editor remembers for its clients belongs to one account and one canvas. Being
    // signed out is tested on its own, because two missing account ids would otherwise compare as
    // equal and keep the old tools. This runs before the refusals below, so even a refused request
    // clears them.
    if (
      !start.accountId ||
      start.accountId !== last.accountId ||
      start.workflowId !== last.workflowId
    ) {
      editor.forgetClients();
      last = start;
    }
    if (!start.accountId) throw new Failure('Sign in to Morlavex before using MCP.');
    // A request without a workflowId passes here, since the listing and reading tools can do
    // without one. The tools that need it are stopped in `answer`.
    if (request.workflowId && request.workflowId !== start.workflowId) throw anotherCanvas();

    // The expected id stays a parameter because reading can give a never-saved canvas its first
    // id, which then differs from the one in `start`.
    const check = (workflowId: string | undefined) =>
      checkPlace(window, request, start, workflowId);
    return answer({ request, start, check });
  };

  function answer(task: CheckedRequest): Promise<McpOutcome> {
    const { request, check } = task;
    const { toolName, input } = request;
    // These tools come before the demand for a workflowId, because an agent learns that id from
    // them.
    switch (toolName) {
      case 'listProjects':
        return listProjects(task);
      case 'getCanvas':
      case 'getCanvasIdentity':
      case 'getNodeDetails':
      case 'getCapabilities':
        return readCanvas(task);
    }
    const isSwitch = toolName === 'createProject' || toolName === 'openProject';
    if (!isSwitch && !MCP_CANVAS_TOOLS.includes(toolName)) {
      throw new Failure(`Unknown canvas tool: ${toolName}`);
    }
    const { workflowId } = request;
    if (!workflowId) throw new Failure('Provide the active workflowId returned by getCanvas.');
    if (isSwitch) {
      return switchProject(window, { toolName, input, workflowId, check: () => check(workflowId) });
    }
    return toolName === 'focusNodes'
      ? focusNodes(workflowId, input)
      : editor.edit(task, workflowId);
  }

  async function listProjects({ request, start, check }: CheckedRequest): Promise<McpOutcome> {
    // The input overrides the defaults field by field: an input of offset 50 alone gives offset 50
    // and limit 50.
    const { offset, limit } = { ...DEFAULT_PAGE, ...(request.input as typeof DEFAULT_PAGE) };
    const projects = await window.listProjects({ offset, limit });
    check(start.workflowId);
    const nextOffset = offset + limit;
    const isFull = projects.length === limit;
    // A full page may also be the last one, so one more project is asked for: after 50 projects
    // from offset 0, a single one at offset 50 decides. A shorter page needs no second call.
    const hasMore =
      isFull && (await window.listProjects({ offset: nextOffset, limit: 1 })).length > 0;
    check(start.workflowId);
    return {
      ok: true,
      activeProjectId: start.workflowId ?? null,
      projects: projects.map(({ id, title, nodeCount = 0, createdAt, updatedAt }) => ({
        projectId: id,
        title,
        nodeCount,
        createdAt,
        updatedAt,
        active: id === start.workflowId,
      })),
      pagination: { offset, limit, hasMore, nextOffset: hasMore ? nextOffset : null },
    };
  }

  async function readCanvas({ request, check }: CheckedRequest): Promise<McpOutcome> {
    const { toolName, input } = request;
    // Saving comes before the check so that the rest compares against the id that the canvas has
    // now, even if it had none when the request arrived.
    const workflowId = await project.ensureWorkflowSaved();
    if (!workflowId) {
      throw new Failure('The canvas could not be saved. Save it in Morlavex and retry.');
    }
    check(workflowId);
    if (toolName === 'getCanvasIdentity') return { ok: true, workflowId };
    const context = await window.describe();
    check(workflowId);
    if (toolName === 'getCapabilities') return projectMcpCapabilities(context, input);
    // No wait lies between the last check and this read, so the outputs come from the canvas that
    // was checked.
    const outputs = canvas.getState().nodes.map(describeOutput);
    if (toolName === 'getCanvas') return projectMcpCanvas(context, outputs, input);
    const details = projectMcpNodeDetails(context, outputs, input);
    // Reached only by getNodeDetails, and only once its projection hasn't thrown, so a failed read
    // isn't noted.
    editor.noteReadNodes(request.clientId, input.nodeIds as string[]);
    return details;
  }

  async function focusNodes(workflowId: string, { nodeIds }: McpCanvasRequest['input']) {
    // The length is tested separately because `every` is true for an empty list. One missing node
    // refuses the whole request before the selection changes.
    const areThere =
      Array.isArray(nodeIds) &&
      nodeIds.length >= 1 &&
      nodeIds.length <= 100 &&
      nodeIds.every((id) => canvas.getNode(id));
    if (!areThere) throw new Failure('focusNodes requires 1-100 existing nodeIds.');
    window.focusNodes(nodeIds);
    return { ok: true, workflowId, focusedNodeIds: nodeIds };
  }
}

const describeOutput = (node: WorkflowNode): McpNodeOutput => ({
  nodeId: node.id,
  resultUrl: node.resultUrl,
  resultUrls: node.resultUrls,
  lastFrame: node.lastFrame,
  carouselIndex: node.carouselIndex,
  selectedVideoFrameUrl: node.selectedVideoFrameUrl,
});
