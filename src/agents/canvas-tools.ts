import { collectAppliedNodeControls } from '../../shared/agent/applied-node-controls.ts';
import type { CanvasCapabilities } from '../../shared/agent/canvas-context.ts';
import type { AgentToolCall, AgentToolResult, TurnIntent } from '../../shared/agent/run.ts';
import { hashText } from '../../shared/hash-text.ts';
import type { LibraryAsset } from '../../shared/library-documents.ts';
import { leaveUnfinished } from '../document/changes/mend-nodes.ts';
import { applyCanvasTransactionWithPlacement } from '../document/transactions/placement.ts';
import type { CanvasOperation } from '../document/transactions/transaction-schema.ts';
import type { Queue } from '../queue/queue.ts';
import { createAgentMemory } from './tools/agent-memory.ts';
import { createAgentOrders, type OrderDependencies } from './tools/agent-orders.ts';
import { type AskedNodes, noteAskedNodes } from './tools/asked-nodes.ts';
import { createKnownNodes } from './tools/known-nodes.ts';
import { type Outcome, refuse } from './tools/outcome.ts';
import { keepPersonsPrompts } from './tools/persons-prompts.ts';
import { readImages } from './tools/read-images.ts';
import { type Asking, createOperationReader, type ToolWish } from './tools/read-operation.ts';

interface AgentCanvasToolsDependencies extends OrderDependencies {
  queue: Pick<Queue, 'triggerQueue' | 'findNodesToStart' | 'hasUnqueuedInputs'>;
  getCapabilities(): CanvasCapabilities;
  getReferenceAssets(): readonly LibraryAsset[];
  /** The node on whose card the person is typing. It has to stay selected for that. */
  findWrittenNodeId(): string | undefined;
}

/** The project that a call is for, and which opening of it. Recorded when the call arrives. */
export interface CallTarget {
  workflowId: string;
  openings: number;
}

export interface CallOrigin extends Asking {
  target: CallTarget;
}

type ToolCall = Pick<AgentToolCall, 'toolCallId' | 'toolName' | 'input' | 'turnIntent'>;

export type AgentCanvasTools = ReturnType<typeof createAgentCanvasTools>;

/** Runs the tool calls of one agent on the canvas, and remembers the agent's names for nodes. */
export function createAgentCanvasTools(dependencies: AgentCanvasToolsDependencies) {
  const { canvas, queue } = dependencies;
  const memory = createAgentMemory(canvas);
  const known = createKnownNodes(canvas);
  const orders = createAgentOrders(dependencies, memory, known);
  const readOperation = createOperationReader(canvas, queue, memory);

  function run(call: ToolCall, asking: Asking, callId: string): Outcome {
    if (call.toolName === 'readImageNodes') return readImages(call.input, canvas);
    const { operation: wanted, problem } = readOperation(call, asking);
    if (!wanted) return refuse(problem);
    if (asking.asked && isSettled(wanted)) {
      return { ok: true, summary: ALREADY_DONE, queuedNodeIds: [] };
    }
    // The person has just allowed the call, and sees these nodes as they are now.
    if (asking.asked) known.note(findTargets(wanted).map(({ id }) => id));
    const writtenId = dependencies.findWrittenNodeId();
    if (wanted.type === 'deleteNodes' && !asking.asked && writtenId) {
      if (findTargets(wanted).some(({ id }) => id === writtenId)) return refuse(NODE_IS_WRITTEN);
    }
    const { operation, reasons } = keepPersonsPrompts(wanted, (nodeId) =>
      nodeId === writtenId ? PROMPT_IS_TYPED : known.describeNewerPrompt(nodeId, callId),
    );
    const message = reasons.join(' ');
    if (message && 'updates' in operation && operation.updates.length === 0) {
      return refuse(message);
    }
    const outcome = perform(operation, callId, call.turnIntent);
    memory.noteUpdates(operation, asking.runId, outcome);
    if (outcome.ok) known.note([...updatedNodeIds(operation), ...createdIdsOf(outcome)]);
    return message ? withWarning(outcome, message) : outcome;
  }

  function perform(
    operation: CanvasOperation,
    callId: string,
    turnIntent: TurnIntent | undefined,
  ): Outcome {
    const movableNodeIds = memory.movableNodeIds();
    const result = applyCanvasTransactionWithPlacement({
      transaction: { operations: [operation] },
      callId,
      document: canvas.getDocument(),
      capabilities: dependencies.getCapabilities(),
      referenceAssets: dependencies.getReferenceAssets(),
      turnIntent,
      agentPlacement: { anchorNodeId: memory.latestNodeIds().at(-1), movableNodeIds },
    });
    if (!result.ok) return { ...refuse(result.message), suggestions: result.suggestions };

    const { changes, createdNodeIds, appliedOperations, warnings } = result;
    const before = new Set(canvas.getState().nodes);
    canvas.editForAgent(changes);
    leaveUnfinished(canvas.getState().nodes.filter((node) => !before.has(node)));
    const createdIds = Object.values(createdNodeIds);
    if (createdIds.length > 0) {
      memory.noteCreatedNodes(createdNodeIds);
      if (!dependencies.findWrittenNodeId()) canvas.select(createdIds);
    } else {
      memory.noteMovedNodes(movableNodeIds);
    }
    const queued =
      operation.type === 'queueNodes'
        ? orders.order(operation, appliedOperations[0]?.nodeIds ?? [], callId)
        : { ok: true, queuedNodeIds: [], skippedNodeIds: [] };
    const { nodes } = canvas.getState();
    const appliedNodeControls = collectAppliedNodeControls(nodes, createdNodeIds, operation);
    return { ...queued, nodes, createdNodeIds, appliedOperations, appliedNodeControls, warnings };
  }

  const findTargets = (operation: CanvasOperation) =>
    'targets' in operation
      ? operation.targets.flatMap(({ nodeId = '' }) => canvas.getNode(nodeId) ?? [])
      : [];

  const isOpen = ({ workflowId, openings }: CallTarget) => {
    const open = canvas.getState();
    return open.openings === openings && open.workflowId === workflowId;
  };

  return {
    /**
     * Runs a tool call. Calls run one after the other, and one whose project is no longer open changes
     * nothing. A call that is repeated after a crash neither creates nodes twice nor pays twice.
     */
    async executeToolCall(
      call: ToolCall,
      { target, ...asking }: CallOrigin,
    ): Promise<AgentToolResult> {
      const { toolCallId, toolName } = call;
      const callId = `${asking.runId}-${hashText(toolCallId).toString(36)}`;
      const outcome = isOpen(target)
        ? run(call, asking, callId)
        : refuse('The project of this call is no longer open. Nothing was changed.');
      return { ...outcome, toolCallId, toolName };
    },

    /** Called when the agent reads these nodes. */
    noteReadNodes: (nodeIds: readonly string[]) => known.note(nodeIds),

    /** Restores the agent's names for nodes when a saved conversation is opened. */
    restoreClientRefs: memory.restoreClientRefs,

    /** Restores what an earlier call of a run has done, when the run continues after a restart. */
    recallToolCall(call: ToolWish, runId: string, outcome: Outcome) {
      const { operation } = readOperation(call, { runId });
      if (operation) memory.noteUpdates(operation, runId, outcome);
    },

    /** Notes the nodes of a question as they are when it is asked. */
    noteAskedNodes(call: ToolWish, runId: string) {
      const { operation } = readOperation(call, { runId });
      return noteAskedNodes(operation ? findTargets(operation) : []);
    },

    /**
     * The nodes that a call would still delete or generate, including inputs that the agent hasn't
     * named. `isSettled` when nothing is left of what was asked.
     */
    findConcernedNodes(call: ToolWish, runId = '', asked?: AskedNodes) {
      const { operation } = readOperation(call, { runId, asked });
      if (!operation) return { nodes: [], isSettled: false };
      const targets = findTargets(operation);
      const nodes =
        operation.type === 'queueNodes'
          ? orders.findNodesToGenerate(
              operation,
              targets.map(({ id }) => id),
            )
          : targets;
      return { nodes, isSettled: isSettled(operation) };
    },

    getRecentlyCreatedNodeIds: memory.latestNodeIds,
  };
}

const createdIdsOf = ({ createdNodeIds = {} }: Outcome) => Object.values(createdNodeIds);

/** The nodes that got a new prompt from the agent. */
const updatedNodeIds = (operation: CanvasOperation) =>
  operation.type === 'updateNodes'
    ? operation.updates.flatMap(({ target, patch }) =>
        patch.prompt === undefined ? [] : (target.nodeId ?? []),
      )
    : [];

/** Whether all that was asked about is done already. */
const isSettled = (operation: CanvasOperation) =>
  'targets' in operation && operation.targets.length === 0;

const ALREADY_DONE =
  'nothing was left to do: the person has done it already, or has removed these nodes';

const NODE_IS_WRITTEN =
  'The person is writing on one of these nodes right now, so nothing was deleted.';

const PROMPT_IS_TYPED =
  'The person is typing the prompt of one of these nodes right now, so it was left to them.';

const withWarning = (outcome: Outcome, message: string): Outcome => ({
  ...outcome,
  warnings: [...(outcome.warnings ?? []), { code: 'promptIsTyped', message, operationIndex: 0 }],
});
