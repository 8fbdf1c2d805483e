/*
 * Turns one agent operation into canvas edits and the outcome that the agent is told. `workOut`
 * computes the changes from the present document, capabilities and remembered nodes without
 * applying them itself; `perform` calls it, applies the result, updates the memory and, for
 * `queueNodes`, places the order. The canvas and the memory are shared state, so each operation
 * builds on what earlier ones left there. A refused operation returns before any edit or note in
 * memory.
 */
import { collectAppliedNodeControls } from '../../../shared/agent/applied-node-controls.ts';
import type { CanvasCapabilities } from '../../../shared/agent/canvas-context.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { leaveUnfinished } from '../../document/mend-nodes.ts';
import type { Sight } from '../../document/places/place-nodes.ts';
import { applyCanvasTransactionWithPlacement } from '../../document/transactions/placement.ts';
import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';
import type { AgentMemory } from './agent-memory.ts';
import type { AgentOrders } from './agent-orders.ts';
import { type Outcome, refuse } from './outcome.ts';
import { type OrderDependencies, originOf, type ToolCall } from './plan-order.ts';
import type { Asking } from './read-operation.ts';
import { warnOfInputs } from './warn-of-inputs.ts';

export interface PerformerDependencies extends OrderDependencies {
  /** Whether each run of the agent answers one message of the person. Until it generates, that is one undo step. */
  hasTurns?: boolean;
  getCapabilities(): CanvasCapabilities;
  getReferenceAssets(): readonly LibraryAsset[];
  /** Where the person looks on the canvas, as far as that is known. */
  getSight?(): Sight | undefined;
  /** The node on whose card the person is typing. It has to stay selected for that. */
  findWrittenNodeId(): string | undefined;
}

/** Carries out on the canvas what the calls of one agent mean. */
export function createPerformer(
  dependencies: PerformerDependencies,
  memory: AgentMemory,
  orders: AgentOrders,
) {
  const { canvas } = dependencies;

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
        sight: dependencies.getSight?.(),
      },
    });

  // The movable nodes are read before anything is applied, and the same list is noted at the end
  // if the operation creates nothing.
  function perform(operation: CanvasOperation, call: ToolCall, asking: Asking): Outcome {
    const movableNodeIds = memory.movableNodeIds();
    const result = workOut(operation, call, asking);
    if (!result.ok) return { ...refuse(result.message), suggestions: result.suggestions };

    const { changes, createdNodeIds, appliedOperations, warnings } = result;
    // This set holds the node objects themselves, not their ids. It has to be filled before the
    // edit, so that the filter below finds nodes that are new and also those whose object was
    // replaced.
    const before = new Set(canvas.getState().nodes);
    canvas.editForAgent(changes, dependencies.hasTurns ? asking.runId : undefined);
    leaveUnfinished(canvas.getState().nodes.filter((node) => !before.has(node)));
    const createdIds = Object.values(createdNodeIds);
    if (createdIds.length > 0) {
      memory.noteLatestNodes(createdIds);
      // Selecting the new nodes would take the selection from the card in which the person is
      // typing, so it is left alone then.
      if (!dependencies.findWrittenNodeId()) canvas.select(createdIds);
    } else {
      memory.noteMovedNodes(movableNodeIds);
    }
    // The order comes after the edit, because it is planned on the canvas as it is now. Other
    // operations get empty lists.
    const queued: Outcome =
      operation.type === 'queueNodes'
        ? orders.order(operation, appliedOperations[0]?.nodeIds ?? [], originOf(call, asking))
        : { ok: true, queuedNodeIds: [], skippedNodeIds: [] };
    const { nodes } = canvas.getState();
    const appliedNodeControls = collectAppliedNodeControls(nodes, createdNodeIds, operation);
    // A set, so a node that both received controls and became a connection target is checked once.
    const fedIds = new Set([
      ...appliedNodeControls.map(({ nodeId }) => nodeId),
      ...appliedOperations.flatMap(({ connections = [] }) =>
        connections.map(({ targetId }) => targetId),
      ),
    ]);
    // `queued` is spread first: its `ok` and error decide the outcome, while its warnings are
    // merged below instead of being lost.
    return {
      ...queued,
      nodes,
      createdNodeIds,
      appliedOperations,
      appliedNodeControls,
      warnings: [
        ...warnings,
        ...warnOfInputs(fedIds, canvas.getNodeIndex()),
        ...(queued.warnings ?? []),
      ],
    };
  }

  return { workOut, perform };
}
