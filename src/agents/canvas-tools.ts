import { collectAppliedNodeControls } from '../../shared/agent/applied-node-controls.ts';
import type { CanvasCapabilities, ReadableImageEntry } from '../../shared/agent/canvas-context.ts';
import { readImageNodesInput } from '../../shared/agent/operation-schema.ts';
import type { AgentToolCall, AgentToolResult, TurnIntent } from '../../shared/agent/run.ts';
import { hashText } from '../../shared/hash-text.ts';
import type { LibraryAsset } from '../../shared/library-documents.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { leaveUnfinished } from '../document/changes/mend-nodes.ts';
import { shownPicture } from '../document/results/shown-picture.ts';
import type { Canvas } from '../document/store.ts';
import { applyCanvasTransactionWithPlacement } from '../document/transactions/placement.ts';
import { CanvasOperation, describeProblem } from '../document/transactions/transaction-schema.ts';
import { nameCopy } from '../document/transactions/update-nodes.ts';
import type { Queue } from '../queue/queue.ts';
import { resolveClientRefs, toolCallToOperation } from './tool-operation.ts';

export interface AgentCanvasToolsDependencies {
  canvas: Canvas;
  queue: Pick<Queue, 'triggerQueue' | 'foresee' | 'waitInVain'>;
  getCapabilities(): CanvasCapabilities;
  getReferenceAssets(): readonly LibraryAsset[];
  /** Whether the person is writing on a card, which has to stay selected for that. */
  isWritingOnCard(): boolean;
}

/** For which project a call is meant, and which opening of it: to be noted when the call comes in. */
export interface CallTarget {
  workflowId: string;
  openings: number;
}

export interface CallOrigin {
  /** Ids of calls are unique within it. */
  runId: string;
  target: CallTarget;
}

type ToolCall = Pick<AgentToolCall, 'toolCallId' | 'toolName' | 'input' | 'turnIntent'>;
type Outcome = Omit<AgentToolResult, 'toolCallId' | 'toolName'>;

export type AgentCanvasTools = ReturnType<typeof createAgentCanvasTools>;

/** Does on the canvas what one agent asks for, and remembers what it calls its nodes. */
export function createAgentCanvasTools(dependencies: AgentCanvasToolsDependencies) {
  const { canvas } = dependencies;
  let memory = createMemory();

  function createMemory(clientRefs: Iterable<readonly [string, string]> = []) {
    const { openings } = canvas.getState();
    /** What the latest call that created anything has created, where that call or a later one put it. */
    const latest: readonly WorkflowNode[] = [];
    /** By the finished nodes that an update of a run left as they were: their changed copies. */
    const copies = new Map<string, string>();
    return { openings, clientRefs: new Map(clientRefs), latest, copies };
  }

  /** What was said of one canvas means nothing on another. */
  function recall() {
    if (memory.openings !== canvas.getState().openings) memory = createMemory();
    return memory;
  }

  function run({ toolName, input, turnIntent }: ToolCall, runId: string, callId: string): Outcome {
    if (toolName === 'readImageNodes') return readImages(input, canvas);
    const { operation, problem } = readOperation(toolName, input, runId);
    if (!operation) return refuse(problem);
    const outcome = perform(operation, callId, turnIntent);
    rememberCopies(operation, runId, outcome);
    return outcome;
  }

  function readOperation(toolName: string, input: unknown, runId: string) {
    const asked = toolCallToOperation(toolName, input);
    if (!asked) return { problem: `Unsupported new-agent tool: ${toolName}` };
    const { data, error } = CanvasOperation.safeParse(asked);
    return data
      ? { operation: meanInputs(meanCopies(resolveClientRefs(data, recall().clientRefs), runId)) }
      : { problem: describeProblem(error, `${toolName} input is invalid`) };
  }

  /**
   * Who changes a finished clip and queues it in one go means the copy that has the new words. Asked
   * another time, each of the two is meant by its own id.
   */
  function meanCopies(operation: CanvasOperation, runId: string): CanvasOperation {
    if (operation.type !== 'queueNodes') return operation;
    const targets = operation.targets.map((target) => {
      const copy = canvas.getNode(memory.copies.get(`${runId} ${target.nodeId}`) ?? '');
      return copy?.status === 'idle' ? { nodeId: copy.id } : target;
    });
    return { ...operation, targets };
  }

  /** Who asks only for a clip whose picture has yet to be made means both: it would wait for ever. */
  function meanInputs(operation: CanvasOperation): CanvasOperation {
    if (operation.type !== 'queueNodes') return operation;
    const ids = operation.targets.flatMap(({ nodeId }) => nodeId ?? []);
    return dependencies.queue.waitInVain(ids)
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
    canvas.edit(changes);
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

  /** The person may have moved it meanwhile, or put it into a group. */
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
    if (!dependencies.isWritingOnCard()) canvas.select(ids);
  }

  function rememberCopies(operation: CanvasOperation, runId: string, outcome: Outcome) {
    const { createdNodeIds = {} } = outcome;
    const updates = operation.type === 'updateNodes' ? operation.updates : [];
    for (const [place, update] of updates.entries()) {
      const { nodeId = '' } = update.target;
      const copyId = createdNodeIds[nameCopy(update, nodeId, place)];
      if (copyId) memory.copies.set(`${runId} ${nodeId}`, copyId);
    }
  }

  function queue(
    { mode, autoStart, failurePolicy }: Extract<CanvasOperation, { type: 'queueNodes' }>,
    targetNodeIds: readonly string[],
    callId: string,
  ): Outcome {
    const answer = dependencies.queue.triggerQueue({
      targetNodeIds,
      mode,
      autoStart,
      failurePolicy,
      origin: 'agent',
      runId: `queue-run-${callId}`,
    });
    return {
      ok: answer.ok,
      ...(answer.error && { error: answer.error }),
      queuedNodeIds: [...answer.enqueuedNodeIds],
      skippedNodeIds: [...answer.skippedNodeIds],
      ...(answer.runId && { queueRunId: answer.runId }),
    };
  }

  const isOpen = ({ workflowId, openings }: CallTarget) => {
    const open = canvas.getState();
    return open.openings === openings && open.workflowId === workflowId;
  };

  return {
    /**
     * Calls wait for one another, and the person may open another project meanwhile: it stays as it
     * is. One that comes again after a crash neither makes its nodes twice nor pays twice.
     */
    async executeToolCall(call: ToolCall, { runId, target }: CallOrigin): Promise<AgentToolResult> {
      const { toolCallId, toolName } = call;
      const callId = `${runId}-${hashText(toolCallId).toString(36)}`;
      const outcome = isOpen(target)
        ? run(call, runId, callId)
        : refuse('The project of this call is no longer open. Nothing was changed.');
      return { ...outcome, toolCallId, toolName };
    },

    /** Takes up a conversation in which the agent has already named nodes; none for a new one. */
    restoreClientRefs(clientRefs: Readonly<Record<string, string>>) {
      const named = Object.entries(clientRefs).map(
        ([name, id]) => [name.trim(), id.trim()] as const,
      );
      memory = createMemory(named.filter(([name, id]) => name && id));
    },

    /** What a call of a run has done that is taken up again, perhaps after a restart. */
    recallToolCall(
      { toolName, input }: Pick<ToolCall, 'toolName' | 'input'>,
      runId: string,
      outcome: Outcome,
    ) {
      const { operation } = readOperation(toolName, input, runId);
      if (operation) rememberCopies(operation, runId, outcome);
    },

    /** Everything that a call of the run would have made, also what nobody has named. */
    findNodesToMake(
      { toolName, input }: Pick<ToolCall, 'toolName' | 'input'>,
      runId = '',
    ): WorkflowNode[] {
      const { operation } = readOperation(toolName, input, runId);
      if (operation?.type !== 'queueNodes') return [];
      const targetNodeIds = operation.targets.flatMap(({ nodeId }) => nodeId ?? []);
      return dependencies.queue
        .foresee({ targetNodeIds, mode: operation.mode, origin: 'agent' })
        .flatMap((id) => canvas.getNode(id) ?? []);
    },

    getRecentlyCreatedNodeIds: () => recall().latest.map(({ id }) => id),
  };
}

const refuse = (error: string): Outcome => ({ ok: false, error });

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
  // A moment of a clip is there without anybody having made it.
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
