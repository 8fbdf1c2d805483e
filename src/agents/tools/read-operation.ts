import type { AgentToolCall } from '../../../shared/agent/run.ts';
import type { Canvas } from '../../document/store.ts';
import {
  CanvasOperation,
  describeProblem,
} from '../../document/transactions/transaction-schema.ts';
import type { Queue } from '../../queue/queue.ts';
import type { AgentMemory } from './agent-memory.ts';
import { type AskedNodes, withoutOutdatedTargets } from './asked-nodes.ts';
import { meanCopies } from './mean-copies.ts';
import { resolveNames, toolCallToOperation } from './tool-operation.ts';

/** What a tool call asks for, without the id that tells it from others. */
export type ToolWish = Pick<AgentToolCall, 'toolName' | 'input' | 'step'>;

export interface Asking {
  /** The run of the call. The ids of calls are unique only within a run. */
  runId: string;
  /** For a call that the person was asked about: the nodes as they were then. */
  asked?: AskedNodes;
}

type Reading =
  { operation: CanvasOperation; problem?: undefined } | { operation?: undefined; problem: string };

export type OperationReader = ReturnType<typeof createOperationReader>;

/** Returns a function that finds out what an agent's tool call means on the canvas as it is now. */
export function createOperationReader(
  canvas: Canvas,
  queue: Pick<Queue, 'hasUnqueuedInputs'>,
  memory: AgentMemory,
) {
  /**
   * If an agent queues only a clip whose input images don't exist yet, those are generated too.
   * Otherwise the clip would wait forever.
   */
  function includeMissingInputs(operation: CanvasOperation): CanvasOperation {
    if (operation.type !== 'queueNodes') return operation;
    const ids = operation.targets.flatMap(({ nodeId }) => nodeId ?? []);
    return queue.hasUnqueuedInputs(ids) ? { ...operation, mode: 'dependency_graph' } : operation;
  }

  /**
   * An agent often gives the same names again after each message. One from an earlier message may stand for
   * a node that it has yet to create, so nothing is deleted or paid for on its account.
   */
  function refuseOldName(operation: CanvasOperation, runId: string) {
    const targets = 'targets' in operation ? operation.targets : [];
    const old = targets.find((ref) => memory.isOldName(ref, runId));
    return (
      old &&
      `"${old.clientRef ?? old.nodeId}" is a name from an earlier message. If you still mean that node, use its id: ${memory.findNodeId(old)}`
    );
  }

  return function readOperation({ toolName, input }: ToolWish, { runId, asked }: Asking): Reading {
    const wanted = toolCallToOperation(toolName, input);
    if (!wanted) return { problem: `Unsupported new-agent tool: ${toolName}` };
    const { data, error } = CanvasOperation.safeParse(wanted);
    if (!data) return { problem: describeProblem(error, `${toolName} input is invalid`) };
    const problem = refuseOldName(data, runId);
    if (problem) return { problem };
    const named = resolveNames(data, memory.findNodeId);
    const meant = meanCopies(named, (nodeId) => memory.findCopy(runId, nodeId));
    const left = asked ? withoutOutdatedTargets(meant, asked, canvas.getNode) : meant;
    return { operation: includeMissingInputs(left) };
  };
}
