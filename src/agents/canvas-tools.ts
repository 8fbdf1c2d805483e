import { collectAppliedNodeControls } from '../../shared/agent/applied-node-controls.ts';
import type { AgentCanvasContext, CanvasCapabilities } from '../../shared/agent/canvas-context.ts';
import type { AgentToolCall, AgentToolResult } from '../../shared/agent/run.ts';
import { LONGEST_ATTACHED_TEXT, listShownNodes } from '../../shared/agent/shown-prompts.ts';
import { hashText } from '../../shared/hash-text.ts';
import type { LibraryAsset } from '../../shared/library-documents.ts';
import { leaveUnfinished } from '../document/changes/mend-nodes.ts';
import { indexNodes } from '../document/node-index.ts';
import { applyCanvasTransactionWithPlacement } from '../document/transactions/placement.ts';
import type { CanvasOperation } from '../document/transactions/transaction-schema.ts';
import type { Queue } from '../queue/queue.ts';
import { createAgentMemory } from './tools/agent-memory.ts';
import { createAgentOrders } from './tools/agent-orders.ts';
import { type AskedNodes, noteAskedNodes } from './tools/asked-nodes.ts';
import { keepModels } from './tools/keep-models.ts';
import { createKnownNodes } from './tools/known-nodes.ts';
import { type Outcome, refuse, warn } from './tools/outcome.ts';
import { keepPersonsPrompts } from './tools/persons-prompts.ts';
import type { OrderDependencies, OrderOrigin } from './tools/plan-order.ts';
import { readImages } from './tools/read-images.ts';
import { type Asking, createOperationReader, type ToolWish } from './tools/read-operation.ts';
import { type CallEnd, createRunNotes } from './tools/run-notes.ts';
import { findSameCreation } from './tools/run-record.ts';

interface AgentCanvasToolsDependencies extends OrderDependencies {
  queue: Pick<Queue, 'triggerQueue' | 'findNodesToStart' | 'hasUnqueuedInputs'>;
  getCapabilities(): CanvasCapabilities;
  getReferenceAssets(): readonly LibraryAsset[];
  /** The node on whose card the person is typing. It has to stay selected for that. */
  findWrittenNodeId(): string | undefined;
  /** Whether each run of the agent answers one message of the person. */
  hasTurns?: boolean;
}

/** The project that a call is for, and which opening of it. Recorded when the call arrives. */
export interface CallTarget {
  workflowId: string;
  openings: number;
}

export interface CallOrigin extends Asking {
  target: CallTarget;
}

type ToolCall = Omit<AgentToolCall, 'frontendExecuted'>;

/** What a call would come to now. */
export interface CallReview {
  /** Whether it would change or cost anything. Otherwise it is refused, or done already. */
  hasEffect: boolean;
  /** Whether all of it was ordered before, and would be the same again. */
  isRepeated: boolean;
  /** Whether the run has created all of these nodes itself. */
  isOwnWork: boolean;
  /** The nodes that it would delete or generate. */
  asked: AskedNodes;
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

  /** Adds the ids by which a call and its answer are known. Calls are numbered anew in each run. */
  function originOf({ toolCallId, step, consent }: ToolCall, asking: Asking): OrderOrigin {
    const callId = `${asking.runId}-${hashText(toolCallId).toString(36)}`;
    const answerId = step === undefined ? callId : `${asking.runId} ${step}`;
    return { ...asking, callId, step, answerId, consent };
  }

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
    if (asking.asked) known.noteAllowedNodes(findTargets(wanted).map(({ id }) => id));
    const writtenId = dependencies.findWrittenNodeId();
    const isDeletion = wanted.type === 'deleteNodes' && !asking.asked;
    if (isDeletion && findTargets(wanted).some(({ id }) => id === writtenId)) {
      return { outcome: refuse(NODE_IS_WRITTEN), operation: wanted };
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

  /** Works out the changes of an operation, or why it is refused. */
  const workOut = (operation: CanvasOperation, call: ToolCall, asking: Asking) =>
    applyCanvasTransactionWithPlacement({
      transaction: { operations: [operation] },
      callId: originOf(call, asking).callId,
      document: canvas.getDocument(),
      capabilities: dependencies.getCapabilities(),
      referenceAssets: dependencies.getReferenceAssets(),
      turnIntent: call.turnIntent,
      agentPlacement: {
        anchorNodeId: memory.latestNodeIds().at(-1),
        movableNodeIds: memory.movableNodeIds(),
      },
    });

  function perform(operation: CanvasOperation, call: ToolCall, asking: Asking): Outcome {
    const movableNodeIds = memory.movableNodeIds();
    const result = workOut(operation, call, asking);
    if (!result.ok) return { ...refuse(result.message), suggestions: result.suggestions };

    const { changes, createdNodeIds, appliedOperations, warnings } = result;
    const before = new Set(canvas.getState().nodes);
    canvas.editForAgent(changes);
    leaveUnfinished(canvas.getState().nodes.filter((node) => !before.has(node)));
    const createdIds = Object.values(createdNodeIds);
    if (createdIds.length > 0) {
      memory.noteLatestNodes(createdIds);
      if (!dependencies.findWrittenNodeId()) canvas.select(createdIds);
    } else {
      memory.noteMovedNodes(movableNodeIds);
    }
    const queued: Outcome =
      operation.type === 'queueNodes'
        ? orders.order(operation, appliedOperations[0]?.nodeIds ?? [], originOf(call, asking))
        : { ok: true, queuedNodeIds: [], skippedNodeIds: [] };
    const { nodes } = canvas.getState();
    const appliedNodeControls = collectAppliedNodeControls(nodes, createdNodeIds, operation);
    return {
      ...queued,
      nodes,
      createdNodeIds,
      appliedOperations,
      appliedNodeControls,
      warnings: [...warnings, ...(queued.warnings ?? [])],
    };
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
      if (!isOpen(target)) return { ...refuse(NO_LONGER_OPEN), toolCallId, toolName };
      const before = canvas.getState().nodes;
      const end = run(call, asking);
      noteCall(call, asking.runId, { ...end, before });
      return { ...end.outcome, toolCallId, toolName };
    },

    /** Called when the agent reads these nodes. */
    noteReadNodes: (nodeIds: readonly string[]) => known.note(nodeIds),

    /**
     * Called when the agent is told about the canvas, which leaves out the ends of long prompts, and about
     * the attached nodes.
     */
    noteShownCanvas(context: AgentCanvasContext, attachedIds: readonly string[] = []) {
      const shown = new Map(listShownNodes(context).map((one) => [one.node.id, one]));
      const beginnings = context.nodes.flatMap(({ id, type, prompt: whole = '' }) => {
        const { isCut = true, prompt = '' } = shown.get(id) ?? {};
        const isAttachedWhole =
          type === 'Text' && whole.length <= LONGEST_ATTACHED_TEXT && attachedIds.includes(id);
        return isCut && !isAttachedWhole ? [[id, prompt] as const] : [];
      });
      known.note(
        context.nodes.map(({ id }) => id),
        new Map(beginnings),
      );
    },

    /** Restores the agent's names for nodes when a saved conversation is opened. */
    restoreClientRefs: memory.restoreClientRefs,

    /**
     * Notes the outcome of a call that wasn't run here: one that the backend has refused, or one that an
     * earlier window has run.
     */
    recallToolCall(call: ToolWish, runId: string, outcome: Outcome) {
      noteCall(call, runId, { outcome, operation: readOperation(call, { runId }).operation });
    },

    /** Finds out whether a call is worth asking the person about, and what the question is about. */
    reviewCall(call: ToolCall, runId: string): CallReview {
      const asking = { runId };
      const { operation } = readOperation(call, asking);
      const result = operation && workOut(operation, call, asking);
      if (!result?.ok) return WITHOUT_EFFECT;
      const targets = operation ? findTargets(operation) : [];
      const record = memory.recordOf(runId);
      const isOwnWork = targets.every(({ id }) => record.createdIds.has(id));
      const review = { hasEffect: true, isRepeated: false, isOwnWork };
      if (operation?.type !== 'queueNodes') return { ...review, asked: noteAskedNodes(targets) };
      const ids = result.appliedOperations[0]?.nodeIds ?? [];
      const origin = originOf(call, asking);
      const plan = orders.planOrder(operation, ids, origin);
      const isMoot = plan.refusal !== undefined || plan.startedNodeIds.length === 0;
      if (isMoot || orders.isPlaced(origin)) return WITHOUT_EFFECT;
      const wanted = plan.wanted.flatMap((id) => canvas.getNode(id) ?? []);
      return { ...review, isRepeated: plan.isRepeated, asked: noteAskedNodes(wanted) };
    },

    /**
     * The nodes that a call would still delete or generate, including inputs that the agent hasn't
     * named. `isSettled` when nothing is left of what was asked.
     */
    findConcernedNodes(call: ToolWish, runId = '', asked?: AskedNodes) {
      const { operation } = readOperation(call, { runId, asked });
      const { originals } = memory.recordOf(runId);
      if (!operation) return { nodes: [], originals, isSettled: false };
      const targets = findTargets(operation);
      const nodes =
        operation.type === 'queueNodes'
          ? orders.findNodesToGenerate(
              operation,
              targets.map(({ id }) => id),
            )
          : targets;
      return { nodes, originals, isSettled: isSettled(operation) };
    },

    getRecentlyCreatedNodeIds: memory.latestNodeIds,
  };
}

const WITHOUT_EFFECT: CallReview = {
  hasEffect: false,
  isRepeated: false,
  isOwnWork: false,
  asked: {},
};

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

const NO_LONGER_OPEN = 'The project of this call is no longer open. Nothing was changed.';

const ALREADY_DONE =
  'nothing was left to do: the person has done it already, or has removed these nodes';

const NODE_IS_WRITTEN =
  'The person is writing on one of these nodes right now, so nothing was deleted.';

const ALREADY_CREATED =
  'You have created these nodes before in this turn, so they were not created again.';

const PROMPT_IS_TYPED =
  'The person is typing the prompt of one of these nodes right now, so it was left to them.';
