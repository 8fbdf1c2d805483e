import { Failure, messageOf } from '../../../shared/failure.ts';
import { hashText } from '../../../shared/hash-text.ts';
import {
  type McpNodeOutput,
  projectMcpCanvas,
  projectMcpCapabilities,
  projectMcpNodeDetails,
} from '../../../shared/mcp/canvas-projections.ts';
import type { McpCanvasRequest, McpOutcome } from '../../../shared/mcp/types.ts';
import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { AgentCanvasTools } from '../canvas-tools.ts';
import type { McpCanvasWindow } from './canvas-window.ts';
import {
  anotherCanvas,
  checkPlace,
  findPlace,
  hasExpired,
  type Place,
  whileAwaited,
} from './request-checks.ts';
import { switchProject } from './switch-project.ts';

const MCP_CANVAS_TOOLS = [
  'createNodes',
  'updateNodes',
  'connectNodes',
  'disconnectNodes',
  'deleteNodes',
  'readImageNodes',
  'queueNodes',
  'focusNodes',
];
/** Tools that can also run while something is being generated. */
const TOOLS_WHILE_GENERATING = ['readImageNodes', 'queueNodes'];
const MAX_CLIENTS = 100;
const DEFAULT_PAGE = { offset: 0, limit: 50 };

interface Task {
  request: McpCanvasRequest;
  start: Place;
  /** Throws when the account or the canvas has changed since the request. */
  check(workflowId: string | undefined): void;
}

/** Handles the requests of outside agents for the open canvas, one at a time. */
export function createMcpCanvasHandler(window: McpCanvasWindow) {
  const { canvas, project } = window;
  let last: Place = {};
  /** The tools of each agent that has read or made nodes here, the most recently used one last. */
  const toolsOfClients = new Map<string, AgentCanvasTools>();

  return async function handle(request: McpCanvasRequest): Promise<McpOutcome> {
    if (hasExpired(request)) {
      throw new Failure(
        'MCP request expired before execution. Read getCanvas before trying again.',
      );
    }
    const start = findPlace(window);
    if (
      !start.accountId ||
      start.accountId !== last.accountId ||
      start.workflowId !== last.workflowId
    ) {
      toolsOfClients.clear();
      last = start;
    }
    if (!start.accountId) throw new Failure('Sign in to Morlavex before using MCP.');
    if (request.workflowId && request.workflowId !== start.workflowId) throw anotherCanvas();

    const check = (workflowId: string | undefined) =>
      checkPlace(window, request, start, workflowId);
    return answer({ request, start, check });
  };

  function answer(task: Task): Promise<McpOutcome> {
    const { request, check } = task;
    const { toolName, input } = request;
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
    return toolName === 'focusNodes' ? focusNodes(workflowId, input) : operate(task, workflowId);
  }

  async function listProjects({ request, start, check }: Task): Promise<McpOutcome> {
    const { offset, limit } = { ...DEFAULT_PAGE, ...(request.input as typeof DEFAULT_PAGE) };
    const projects = await window.listProjects({ offset, limit });
    check(start.workflowId);
    const nextOffset = offset + limit;
    const isFull = projects.length === limit;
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

  async function readCanvas({ request, check }: Task): Promise<McpOutcome> {
    const { toolName, input } = request;
    const workflowId = await project.ensureWorkflowSaved();
    if (!workflowId) {
      throw new Failure('The canvas could not be saved. Save it in Morlavex and retry.');
    }
    check(workflowId);
    if (toolName === 'getCanvasIdentity') return { ok: true, workflowId };
    const context = await window.describe();
    check(workflowId);
    if (toolName === 'getCapabilities') return projectMcpCapabilities(context, input);
    const outputs = canvas.getState().nodes.map(describeOutput);
    if (toolName === 'getCanvas') return projectMcpCanvas(context, outputs, input);
    const details = projectMcpNodeDetails(context, outputs, input);
    const tools = toolsOf(request.clientId);
    tools.noteReadNodes(input.nodeIds as string[]);
    rememberClient(request.clientId, tools);
    return details;
  }

  async function focusNodes(workflowId: string, { nodeIds }: McpCanvasRequest['input']) {
    const areThere =
      Array.isArray(nodeIds) &&
      nodeIds.length >= 1 &&
      nodeIds.length <= 100 &&
      nodeIds.every((id) => canvas.getNode(id));
    if (!areThere) throw new Failure('focusNodes requires 1-100 existing nodeIds.');
    window.focusNodes(nodeIds);
    return { ok: true, workflowId, focusedNodeIds: nodeIds };
  }

  /** Runs a tool on the canvas and saves a change before answering. */
  async function operate({ request, check }: Task, workflowId: string): Promise<McpOutcome> {
    const { id: toolCallId, toolName, clientId } = request;
    const { openings, nodes: before } = canvas.getState();
    if (!TOOLS_WHILE_GENERATING.includes(toolName) && before.some(isNodeAtWork)) {
      throw new Failure(
        'Canvas generation is active. Wait for completion before editing the graph.',
      );
    }
    const { workflowId: _, clientId: __, ...input } = request.input;
    const tools = toolsOf(clientId);
    const { nodes, ...result } = await tools.executeToolCall(
      { toolCallId, toolName, input },
      { runId: `mcp-${hashText(clientId).toString(36)}`, target: { workflowId, openings } },
    );
    if (result.createdNodeIds) rememberClient(clientId, tools);

    const isApplied = nodes !== undefined;
    /**
     * An error that still lists everything that was done, so that the agent doesn't repeat and pay for
     * it.
     */
    const failWith = (error: string) => ({
      ...result,
      ok: false,
      applied: isApplied,
      workflowId,
      error,
    });
    const findTrouble = () => {
      try {
        check(workflowId);
      } catch (error) {
        return failWith(`${messageOf(error)} Do not repeat an applied mutation.`);
      }
    };
    const trouble = findTrouble();
    if (trouble || !isApplied) return trouble ?? { ...result, workflowId };
    const saved = await whileAwaited(request, project.save());
    const laterTrouble = findTrouble();
    if (laterTrouble) return laterTrouble;
    if (saved?.id === workflowId) return { ...result, workflowId };
    return failWith(
      'Canvas changed locally but could not be saved. Do not repeat the mutation; read getCanvas and save in Morlavex.',
    );
  }

  function toolsOf(clientId: string) {
    return toolsOfClients.get(clientId) ?? window.createTools();
  }

  function rememberClient(clientId: string, tools: AgentCanvasTools) {
    toolsOfClients.delete(clientId);
    toolsOfClients.set(clientId, tools);
    const [oldest] = toolsOfClients.keys();
    if (toolsOfClients.size > MAX_CLIENTS && oldest !== undefined) toolsOfClients.delete(oldest);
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
