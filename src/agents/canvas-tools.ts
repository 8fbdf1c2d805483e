import { collectAppliedNodeControls } from '../../shared/agent/applied-node-controls.ts';
import type { CanvasCapabilities, ReadableImageEntry } from '../../shared/agent/canvas-context.ts';
import { readImageNodesInput } from '../../shared/agent/operation-schema.ts';
import type { AgentToolCall, AgentToolResult, TurnIntent } from '../../shared/agent/run.ts';
import { hashText } from '../../shared/hash-text.ts';
import type { LibraryAsset } from '../../shared/library-documents.ts';
import { isImportedNode, isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import { leaveUnfinished } from '../document/changes/mend-nodes.ts';
import { indexNodes } from '../document/node-index.ts';
import { shownPicture } from '../document/results/shown-picture.ts';
import type { Canvas } from '../document/store.ts';
import { applyCanvasTransactionWithPlacement } from '../document/transactions/placement.ts';
import { CanvasOperation, describeProblem } from '../document/transactions/transaction-schema.ts';
import { nameCopy } from '../document/transactions/update-nodes.ts';
import { hasRequiredPrompt } from '../generation/required-prompt.ts';
import type { QueueRequest } from '../queue/plan-request.ts';
import type { Queue } from '../queue/queue.ts';
import type { QueueJob } from '../queue/queue-job.ts';
import { type AskedNodes, noteAskedNodes, withoutOutdatedTargets } from './asked-nodes.ts';
import { resolveClientRefs, toolCallToOperation } from './tool-operation.ts';
import { keepTypedPrompt } from './typed-prompt.ts';

export interface AgentCanvasToolsDependencies {
  canvas: Canvas;
  queue: Pick<Queue, 'triggerQueue' | 'findNodesToStart' | 'hasUnqueuedInputs'>;
  getCapabilities(): CanvasCapabilities;
  getReferenceAssets(): readonly LibraryAsset[];
  /** Why the node can't be ordered as it is; nothing when it can. */
  findRefusal(node: WorkflowNode): string | undefined;
  /** The node on whose card the person is typing. It has to stay selected for that. */
  findWrittenNodeId(): string | undefined;
}

/** The project that a call is for, and which opening of it. Recorded when the call arrives. */
export interface CallTarget {
  workflowId: string;
  openings: number;
}

export interface CallOrigin {
  /** The run of the call. The ids of calls are unique only within a run. */
  runId: string;
  target: CallTarget;
  /** For a call that the person was asked about: the nodes as they were then. */
  asked?: AskedNodes;
}

type ToolCall = Pick<AgentToolCall, 'toolCallId' | 'toolName' | 'input' | 'turnIntent'>;
type Outcome = Omit<AgentToolResult, 'toolCallId' | 'toolName'>;

export type AgentCanvasTools = ReturnType<typeof createAgentCanvasTools>;

/** Runs the tool calls of one agent on the canvas, and remembers the agent's names for nodes. */
export function createAgentCanvasTools(dependencies: AgentCanvasToolsDependencies) {
  const { canvas } = dependencies;
  let memory = createMemory();

  function createMemory(clientRefs: Iterable<readonly [string, string]> = []) {
    const { openings } = canvas.getState();
    /** The nodes that the latest creating call has made, at the places where an agent has put them. */
    const latest: readonly WorkflowNode[] = [];
    /** For finished nodes that an update has copied instead of changing: the ids of the copies. */
    const copies = new Map<string, string>();
    /** The imported nodes that the agent has given a prompt: it means to change their media. */
    const reworded = new Set<string>();
    return { openings, clientRefs: new Map(clientRefs), latest, copies, reworded };
  }

  /** The memory for the open canvas. On another canvas, it starts empty. */
  function currentMemory() {
    if (memory.openings !== canvas.getState().openings) memory = createMemory();
    return memory;
  }

  function run(
    { toolName, input, turnIntent }: ToolCall,
    { runId, asked }: Omit<CallOrigin, 'target'>,
    callId: string,
  ): Outcome {
    if (toolName === 'readImageNodes') return readImages(input, canvas);
    const { operation: wanted, problem } = readOperation(toolName, input, runId, asked);
    if (!wanted) return refuse(problem);
    if (asked && isSettled(wanted)) return { ok: true, summary: ALREADY_DONE, queuedNodeIds: [] };
    const { operation, isSpared } = keepTypedPrompt(wanted, dependencies.findWrittenNodeId());
    if (isSpared && 'updates' in operation && operation.updates.length === 0) {
      return refuse(PROMPT_IS_TYPED);
    }
    const outcome = perform(operation, callId, turnIntent);
    rememberCopies(operation, runId, outcome);
    return isSpared ? withWarning(outcome, PROMPT_IS_TYPED) : outcome;
  }

  function readOperation(
    toolName: string,
    input: unknown,
    runId: string,
    asked: AskedNodes = {},
  ):
    | { operation: CanvasOperation; problem?: undefined }
    | { operation?: undefined; problem: string } {
    const wanted = toolCallToOperation(toolName, input);
    if (!wanted) return { problem: `Unsupported new-agent tool: ${toolName}` };
    const { data, error } = CanvasOperation.safeParse(wanted);
    if (!data) return { problem: describeProblem(error, `${toolName} input is invalid`) };
    const resolved = targetCopies(
      resolveClientRefs(data, currentMemory().clientRefs),
      runId,
      asked,
    );
    return {
      operation: includeMissingInputs(withoutOutdatedTargets(resolved, asked, canvas.getNode)),
    };
  }

  /**
   * When an agent updates a finished clip and queues it in the same run, it means the copy with the new
   * prompt. In other runs, each of the two is identified by its own id.
   */
  function targetCopies(
    operation: CanvasOperation,
    runId: string,
    asked: AskedNodes,
  ): CanvasOperation {
    if (operation.type !== 'queueNodes') return operation;
    const targets = operation.targets.map((target) => {
      const copy = canvas.getNode(memory.copies.get(`${runId} ${target.nodeId}`) ?? '');
      const isMeant = copy?.status === 'idle' || (copy && copy.id in asked);
      return isMeant ? { nodeId: copy.id } : target;
    });
    return { ...operation, targets };
  }

  /**
   * If an agent queues only a clip whose input images don't exist yet, those are generated too.
   * Otherwise the clip would wait forever.
   */
  function includeMissingInputs(operation: CanvasOperation): CanvasOperation {
    if (operation.type !== 'queueNodes') return operation;
    const ids = operation.targets.flatMap(({ nodeId }) => nodeId ?? []);
    return dependencies.queue.hasUnqueuedInputs(ids)
      ? { ...operation, mode: 'dependency_graph' }
      : operation;
  }

  function perform(
    operation: CanvasOperation,
    callId: string,
    turnIntent: TurnIntent | undefined,
  ): Outcome {
    const movableNodeIds = memory.latest.filter(isWhereItWasPut).map(({ id }) => id);
    const result = applyCanvasTransactionWithPlacement({
      transaction: { operations: [operation] },
      callId,
      document: canvas.getDocument(),
      capabilities: dependencies.getCapabilities(),
      referenceAssets: dependencies.getReferenceAssets(),
      turnIntent,
      agentPlacement: { anchorNodeId: memory.latest.at(-1)?.id, movableNodeIds },
    });
    if (!result.ok) return { ...refuse(result.message), suggestions: result.suggestions };

    const { changes, createdNodeIds, appliedOperations, warnings } = result;
    const before = new Set(canvas.getState().nodes);
    canvas.editForAgent(changes);
    leaveUnfinished(canvas.getState().nodes.filter((node) => !before.has(node)));
    remember(createdNodeIds, movableNodeIds);
    const queued =
      operation.type === 'queueNodes'
        ? queue(operation, appliedOperations[0]?.nodeIds ?? [], callId)
        : { ok: true, queuedNodeIds: [], skippedNodeIds: [] };
    const { nodes } = canvas.getState();
    const appliedNodeControls = collectAppliedNodeControls(nodes, createdNodeIds, operation);
    return { ...queued, nodes, createdNodeIds, appliedOperations, appliedNodeControls, warnings };
  }

  /** Whether the node is still where the agent has put it, and not moved or grouped by the person. */
  function isWhereItWasPut({ id, x, y }: WorkflowNode) {
    const node = canvas.getNode(id);
    return node?.x === x && node.y === y && !node.groupId;
  }

  function remember(createdNodeIds: Record<string, string>, movedIds: readonly string[]) {
    const ids = Object.values(createdNodeIds);
    if (ids.length === 0) {
      memory.latest = memory.latest.map(
        (node) => (movedIds.includes(node.id) && canvas.getNode(node.id)) || node,
      );
      return;
    }
    for (const [name, id] of Object.entries(createdNodeIds)) memory.clientRefs.set(name, id);
    memory.latest = ids.flatMap((id) => canvas.getNode(id) ?? []);
    if (!dependencies.findWrittenNodeId()) canvas.select(ids);
  }

  function rememberCopies(operation: CanvasOperation, runId: string, outcome: Outcome) {
    const { createdNodeIds = {} } = outcome;
    const updates = operation.type === 'updateNodes' ? operation.updates : [];
    for (const [place, update] of updates.entries()) {
      const { nodeId = '' } = update.target;
      const copyId = createdNodeIds[nameCopy(update, nodeId, place)];
      if (copyId) memory.copies.set(`${runId} ${nodeId}`, copyId);
      else if (outcome.ok && update.patch.prompt) memory.reworded.add(nodeId);
    }
  }

  function queue(
    { mode, autoStart, failurePolicy }: Extract<CanvasOperation, { type: 'queueNodes' }>,
    targetNodeIds: readonly string[],
    callId: string,
  ): Outcome {
    const imported = targetNodeIds.filter(staysAsImported);
    if (imported.length > 0 && imported.length === targetNodeIds.length) {
      return { ...refuse(IMPORTED), queuedNodeIds: [], skippedNodeIds: imported };
    }
    const request: QueueRequest = {
      targetNodeIds,
      remakeNodeIds: [...memory.reworded],
      mode,
      autoStart,
      failurePolicy,
      origin: 'agent',
      runId: queueRunOf(callId),
    };
    const refusals = dependencies.queue.findNodesToStart(request).flatMap(describeRefusal);
    if (refusals.length > 0) {
      const error = `Nothing was queued. ${refusals.slice(0, MOST_REFUSALS).join(' ')}`;
      return { ...refuse(error), queuedNodeIds: [], skippedNodeIds: [...targetNodeIds] };
    }
    const answer = dependencies.queue.triggerQueue(request);
    return {
      ok: answer.ok,
      ...(answer.error && { error: answer.error }),
      queuedNodeIds: [...answer.enqueuedNodeIds],
      skippedNodeIds: [...answer.skippedNodeIds, ...imported],
      ...(answer.runId && { queueRunId: answer.runId }),
    };
  }

  /** A photo's prompt may be no more than the name of its file. */
  function staysAsImported(nodeId: string) {
    const node = canvas.getNode(nodeId);
    return node !== undefined && isImportedNode(node) && !memory.reworded.has(nodeId);
  }

  function describeRefusal(nodeId: string) {
    const node = canvas.getNode(nodeId);
    const refusal = node && !isNodeAtWork(node) && dependencies.findRefusal(node);
    return refusal ? `Node ${nodeId}: ${refusal}` : [];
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
      { runId, target, asked }: CallOrigin,
    ): Promise<AgentToolResult> {
      const { toolCallId, toolName } = call;
      const callId = `${runId}-${hashText(toolCallId).toString(36)}`;
      const outcome = isOpen(target)
        ? run(call, { runId, asked }, callId)
        : refuse('The project of this call is no longer open. Nothing was changed.');
      return { ...outcome, toolCallId, toolName };
    },

    /** Restores the agent's names for nodes when a saved conversation is opened. */
    restoreClientRefs(clientRefs: Readonly<Record<string, string>>) {
      const named = Object.entries(clientRefs).map(
        ([name, id]) => [name.trim(), id.trim()] as const,
      );
      memory = createMemory(named.filter(([name, id]) => name && id));
    },

    /** Restores what an earlier call of a run has done, when the run continues after a restart. */
    recallToolCall(
      { toolName, input }: Pick<ToolCall, 'toolName' | 'input'>,
      runId: string,
      outcome: Outcome,
    ) {
      const { operation } = readOperation(toolName, input, runId);
      if (operation) rememberCopies(operation, runId, outcome);
    },

    /** Notes the nodes of a question as they are when it is asked. */
    noteAskedNodes({ toolName, input }: Question, runId: string) {
      const { operation } = readOperation(toolName, input, runId);
      return noteAskedNodes(operation ? findTargets(operation) : []);
    },

    /**
     * The nodes that a call would still delete or generate, including inputs that the agent hasn't
     * named. `isSettled` when nothing is left of what was asked.
     */
    findConcernedNodes({ toolName, input }: Question, runId = '', asked?: AskedNodes) {
      const { operation } = readOperation(toolName, input, runId, asked);
      if (!operation) return { nodes: [], isSettled: false };
      const targets = findTargets(operation);
      if (operation.type !== 'queueNodes') {
        return { nodes: targets, isSettled: isSettled(operation) };
      }
      const request: QueueRequest = {
        targetNodeIds: targets.map(({ id }) => id),
        remakeNodeIds: [...memory.reworded],
        mode: operation.mode,
        origin: 'agent',
      };
      const index = indexNodes(canvas.getState().nodes);
      const nodes = dependencies.queue
        .findNodesToStart(request)
        .flatMap((id) => index.get(id) ?? [])
        // The others fail before they cost anything.
        .filter((node) => hasRequiredPrompt(node, index));
      return { nodes, isSettled: isSettled(operation) };
    },

    getRecentlyCreatedNodeIds: () => currentMemory().latest.map(({ id }) => id),
  };
}

const queueRunOf = (callId: string) => `queue-run-${callId}`;

/** Whether a run of an agent has asked for this generation. */
export const isQueuedBy = (agentRunId: string, { runId, releasedBy = '' }: QueueJob) =>
  [runId, releasedBy].some((id) => id.startsWith(queueRunOf(`${agentRunId}-`)));

type Question = Pick<ToolCall, 'toolName' | 'input'>;

/** Whether all that was asked about is done already. */
const isSettled = (operation: CanvasOperation) =>
  'targets' in operation && operation.targets.length === 0;

const ALREADY_DONE =
  'nothing was left to do: the person has done it already, or has removed these nodes';

const PROMPT_IS_TYPED =
  'The person is typing the prompt of one of these nodes right now, so it was left to them.';

const withWarning = (outcome: Outcome, message: string): Outcome => ({
  ...outcome,
  warnings: [...(outcome.warnings ?? []), { code: 'promptIsTyped', message, operationIndex: 0 }],
});

const refuse = (error: string): Outcome => ({ ok: false, error });

/** The reasons that one answer names. */
const MOST_REFUSALS = 5;

const IMPORTED =
  'This was imported, not generated, and stays as it is. Connect it to a new node that is made from it, or give it a prompt first to replace it.';

function readImages(input: unknown, canvas: Canvas): Outcome {
  const { success, data, error } = readImageNodesInput.safeParse(input);
  if (!success) return refuse(describeProblem(error, 'readImageNodes input is invalid'));
  const images = data.nodeIds.map((nodeId) => readImage(nodeId, canvas.getNode(nodeId)));
  const missing = images.find(({ hasImage }) => !hasImage);
  return {
    ok: !missing,
    images,
    ...(missing && { error: `Node ${missing.nodeId} does not have a readable image result` }),
  };
}

function readImage(nodeId: string, node: WorkflowNode | undefined): ReadableImageEntry {
  const { url, sourceKind } = (node?.type === 'Image' && shownPicture(node)) || {};
  // A freeze frame has a picture without having been generated.
  const isReady = node?.status === 'success' || sourceKind === 'selected-video-frame';
  const hasImage = isReady && url !== undefined;
  return {
    nodeId,
    ...(node?.title !== undefined && { nodeTitle: node.title }),
    status: node?.status ?? 'error',
    hasImage,
    ...(hasImage && url.startsWith('/library/') && { imageUrl: url }),
  };
}
