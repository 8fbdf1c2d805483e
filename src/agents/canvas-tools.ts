import { collectAppliedNodeControls } from '../../shared/agent/applied-node-controls.ts';
import type { AgentToolResult } from '../../shared/agent/run.ts';
import { indexNodes } from '../document/node-index.ts';
import type { CanvasOperation } from '../document/transactions/transaction-schema.ts';
import type { Queue } from '../queue/queue.ts';
import { createAgentMemory } from './tools/agent-memory.ts';
import { createAgentOrders } from './tools/agent-orders.ts';
import { findTargets, isSettled } from './tools/asked-nodes.ts';
import { createCallReviews } from './tools/call-reviews.ts';
import { keepModels } from './tools/keep-models.ts';
import { createKnownNodes } from './tools/known-nodes.ts';
import { type Outcome, refuse, warn } from './tools/outcome.ts';
import { createPerformer, type PerformerDependencies } from './tools/perform-operation.ts';
import { keepPersonsPrompts } from './tools/persons-prompts.ts';
import { originOf, type ToolCall } from './tools/plan-order.ts';
import { readImages } from './tools/read-images.ts';
import { type Asking, createOperationReader, type ToolWish } from './tools/read-operation.ts';
import { type CallEnd, createRunNotes } from './tools/run-notes.ts';
import { findSameCreation, isLateDeletion, noteLateDeletion } from './tools/run-record.ts';

interface AgentCanvasToolsDependencies extends PerformerDependencies {
  queue: Pick<Queue, 'triggerQueue' | 'findNodesToStart' | 'hasUnqueuedInputs'>;
}

/** The project that a call is for, and which opening of it. Recorded when the call arrives. */
export interface CallTarget {
  workflowId: string;
  openings: number;
}

export interface CallOrigin extends Asking {
  target: CallTarget;
}

export type AgentCanvasTools = ReturnType<typeof createAgentCanvasTools>;

/** Runs the tool calls of one agent on the canvas, and remembers the agent's names for nodes. */
export function createAgentCanvasTools(dependencies: AgentCanvasToolsDependencies) {
  const { canvas, queue } = dependencies;
  const memory = createAgentMemory(canvas, dependencies);
  const known = createKnownNodes(canvas);
  const orders = createAgentOrders(dependencies, memory, known);
  const readOperation = createOperationReader(canvas, queue, memory);
  const noteCall = createRunNotes(canvas, memory);
  const { workOut, perform } = createPerformer(dependencies, memory, orders);

  function run(call: ToolCall, asking: Asking): CallEnd {
    if (call.toolName === 'readImageNodes') return { outcome: readImages(call.input, canvas) };
    const { operation: wanted, problem } = readOperation(call, asking);
    if (!wanted) return { outcome: refuse(problem) };
    if (asking.asked && isSettled(wanted)) {
      return { outcome: { ok: true, summary: ALREADY_DONE, queuedNodeIds: [] } };
    }
    const earlier = answerWithEarlierNodes(wanted, asking);
    if (earlier) return { outcome: earlier };
    // The person has just allowed the call, and sees these nodes as they are now.
    if (asking.asked) known.noteAllowedNodes(findTargets(wanted, canvas).map(({ id }) => id));
    const writtenId = dependencies.findWrittenNodeId();
    const isDeletion = wanted.type === 'deleteNodes' && !asking.asked;
    if (isDeletion && findTargets(wanted, canvas).some(({ id }) => id === writtenId)) {
      return { outcome: refuse(NODE_IS_WRITTEN), operation: wanted };
    }
    const { answerId } = originOf(call, asking);
    if (isDeletion && isLateDeletion(memory.recordOf(asking.runId), answerId)) {
      memory.changeRecord(asking.runId, (record) => noteLateDeletion(record, answerId));
      return { outcome: refuse(DELETION_IS_LATE, 'needless'), operation: wanted };
    }
    const { operation, left, kept } = leaveToPerson(wanted, call, asking);
    const warnings = [
      ...(kept.length > 0 ? [warn('modelIsKept', kept.join(' '))] : []),
      ...(left.size > 0
        ? [warn('promptIsTyped', [...new Set(left.values())].join(' '), [...left.keys()])]
        : []),
    ];
    const { nodes } = canvas.getState();
    const isLeftOut = 'updates' in operation && operation.updates.length === 0;
    const outcome = isLeftOut ? { ok: true } : perform(operation, call, asking);
    const isNeedless =
      outcome.ok && operation.type === 'updateNodes' && canvas.getState().nodes === nodes;
    if (isNeedless && left.size > 0) {
      const reasons = warnings.map(({ message }) => message).join(' ');
      return { outcome: refuse(reasons, 'premature'), operation: wanted };
    }
    if (outcome.ok) known.note([...updatedNodeIds(operation), ...createdIdsOf(outcome)]);
    return {
      outcome: {
        ...outcome,
        ...(isNeedless && { skipped: 'needless' }),
        warnings: [...(outcome.warnings ?? []), ...warnings],
      },
      operation,
      left,
    };
  }

  /** Leaves out of an update what only the person may replace: their latest words, and their models. */
  function leaveToPerson(operation: CanvasOperation, call: ToolCall, asking: Asking) {
    const record = memory.recordOf(asking.runId);
    const { operation: modest, kept } = keepModels(operation, call.unaskedModels ?? [], (nodeId) =>
      record.createdIds.has(nodeId) ? undefined : canvas.getNode(nodeId),
    );
    const writtenId = dependencies.findWrittenNodeId();
    const { answerId } = originOf(call, asking);
    const rest = keepPersonsPrompts(modest, (nodeId, text) =>
      nodeId === writtenId ? PROMPT_IS_TYPED : known.describeUnreadPrompt(nodeId, text, answerId),
    );
    return { ...rest, kept };
  }

  /** Answers a call that creates the same nodes as an earlier one of its run with those. */
  function answerWithEarlierNodes(operation: CanvasOperation, { runId }: Asking) {
    if (operation.type !== 'createNodes') return undefined;
    const { nodes } = canvas.getState();
    const index = indexNodes(nodes);
    const earlier = findSameCreation(memory.recordOf(runId), operation.nodes, index);
    if (!earlier) return undefined;
    const there = Object.entries(earlier.createdNodeIds).filter(([, id]) => index.has(id));
    const createdNodeIds = Object.fromEntries(there);
    return {
      ok: true,
      skipped: 'needless' as const,
      nodes,
      createdNodeIds,
      appliedNodeControls: collectAppliedNodeControls(nodes, createdNodeIds),
      warnings: [warn('alreadyCreated', ALREADY_CREATED)],
    };
  }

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
      if (!isOpen(target)) return { ...refuse(NO_LONGER_OPEN), toolCallId, toolName };
      const before = canvas.getState().nodes;
      const end = run(call, asking);
      noteCall(call, asking.runId, { ...end, before });
      return { ...end.outcome, toolCallId, toolName };
    },

    /** Called when the agent reads these nodes. */
    noteReadNodes: (nodeIds: readonly string[]) => known.note(nodeIds),

    noteShownCanvas: known.noteShownCanvas,

    /** Restores the agent's names for nodes when a saved conversation is opened. */
    restoreClientRefs: memory.restoreClientRefs,

    /**
     * Notes the outcome of a call that wasn't run here: one that the backend has refused, or one that an
     * earlier window has run.
     */
    recallToolCall(call: ToolWish, runId: string, outcome: Outcome) {
      noteCall(call, runId, { outcome, operation: readOperation(call, { runId }).operation });
    },

    ...createCallReviews(canvas, memory, orders, readOperation, workOut),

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

const NO_LONGER_OPEN = 'The project of this call is no longer open. Nothing was changed.';

const ALREADY_DONE =
  'nothing was left to do: the person has done it already, or has removed these nodes';

const NODE_IS_WRITTEN =
  'The person is writing on one of these nodes right now, so nothing was deleted.';

const DELETION_IS_LATE =
  'Nothing was deleted yet, since you have already changed something else in this turn. If the person has asked for this deletion, call it once more; otherwise leave these nodes.';

const ALREADY_CREATED =
  'You have created these nodes before in this turn, so they were not created again.';

const PROMPT_IS_TYPED =
  'The person is typing the prompt of one of these nodes right now, so it was left to them.';
