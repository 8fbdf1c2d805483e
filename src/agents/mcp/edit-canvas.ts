import { Failure, messageOf } from '../../../shared/failure.ts';
import { hashText } from '../../../shared/hash-text.ts';
import type { McpOutcome } from '../../../shared/mcp/types.ts';
import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import type { AgentCanvasTools } from '../canvas-tools.ts';
import type { McpCanvasWindow } from './canvas-window.ts';
import { type CheckedRequest, whileAwaited } from './request-checks.ts';

/** Tools that can also run while something is being generated. */
const TOOLS_WHILE_GENERATING = ['readImageNodes', 'queueNodes'];
const MAX_CLIENTS = 100;

/** Runs the tools with which outside agents change the canvas. */
export function createCanvasEditor({ canvas, project, createTools }: McpCanvasWindow) {
  /** The tools of each agent that has read or made nodes here, the most recently used one last. */
  const toolsOfClients = new Map<string, AgentCanvasTools>();

  const toolsOf = (clientId: string) => toolsOfClients.get(clientId) ?? createTools();

  function rememberClient(clientId: string, tools: AgentCanvasTools) {
    toolsOfClients.delete(clientId);
    toolsOfClients.set(clientId, tools);
    const [oldest] = toolsOfClients.keys();
    if (toolsOfClients.size > MAX_CLIENTS && oldest !== undefined) toolsOfClients.delete(oldest);
  }

  return {
    forgetClients: () => toolsOfClients.clear(),

    /** Called when an agent reads these nodes. */
    noteReadNodes(clientId: string, nodeIds: readonly string[]) {
      const tools = toolsOf(clientId);
      tools.noteReadNodes(nodeIds);
      rememberClient(clientId, tools);
    },

    /** Runs a tool and saves the change before answering. */
    async edit({ request, check }: CheckedRequest, workflowId: string): Promise<McpOutcome> {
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
    },
  };
}
