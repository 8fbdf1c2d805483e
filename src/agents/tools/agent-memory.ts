import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { Canvas } from '../../document/store.ts';
import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';
import { nameCopy } from '../../document/transactions/update-nodes.ts';
import type { Outcome } from './outcome.ts';

export type AgentMemory = ReturnType<typeof createAgentMemory>;

/** Remembers what one agent has done on the open canvas. On another canvas, it starts empty. */
export function createAgentMemory(canvas: Canvas) {
  let memory = startEmpty();

  function startEmpty(clientRefs: Iterable<readonly [string, string]> = []) {
    const { openings } = canvas.getState();
    /** The nodes that the latest creating call has made, at the places where an agent has put them. */
    const latest: readonly WorkflowNode[] = [];
    /** For finished nodes that an update has copied instead of changing: the ids of the copies. */
    const copies = new Map<string, string>();
    /** The imported nodes that the agent has given a prompt: it means to change their media. */
    const reworded = new Set<string>();
    return { openings, clientRefs: new Map(clientRefs), latest, copies, reworded };
  }

  function current() {
    if (memory.openings !== canvas.getState().openings) memory = startEmpty();
    return memory;
  }

  /** Whether the node is still where the agent has put it, and not moved or grouped by the person. */
  function isWhereItWasPut({ id, x, y }: WorkflowNode) {
    const node = canvas.getNode(id);
    return node?.x === x && node.y === y && !node.groupId;
  }

  return {
    /** The ids of nodes by the names that the agent has given them. */
    clientRefs: (): ReadonlyMap<string, string> => current().clientRefs,

    restoreClientRefs(clientRefs: Readonly<Record<string, string>>) {
      const named = Object.entries(clientRefs).map(
        ([name, id]) => [name.trim(), id.trim()] as const,
      );
      memory = startEmpty(named.filter(([name, id]) => name && id));
    },

    latestNodeIds: () => current().latest.map(({ id }) => id),

    /** The latest nodes that may be moved to make room, since the person hasn't touched them. */
    movableNodeIds: () =>
      current()
        .latest.filter(isWhereItWasPut)
        .map(({ id }) => id),

    noteCreatedNodes(createdNodeIds: Readonly<Record<string, string>>) {
      const own = current();
      for (const [name, id] of Object.entries(createdNodeIds)) own.clientRefs.set(name, id);
      own.latest = Object.values(createdNodeIds).flatMap((id) => canvas.getNode(id) ?? []);
    },

    /** Notes where the latest nodes are now, after the agent has moved some of them. */
    noteMovedNodes(movedIds: readonly string[]) {
      const own = current();
      own.latest = own.latest.map(
        (node) => (movedIds.includes(node.id) && canvas.getNode(node.id)) || node,
      );
    },

    noteUpdates(operation: CanvasOperation, runId: string, { ok, createdNodeIds = {} }: Outcome) {
      if (operation.type !== 'updateNodes') return;
      const { copies, reworded } = current();
      for (const [place, update] of operation.updates.entries()) {
        const { nodeId = '' } = update.target;
        const copyId = createdNodeIds[nameCopy(update, nodeId, place)];
        if (copyId) copies.set(`${runId} ${nodeId}`, copyId);
        else if (ok && update.patch.prompt) reworded.add(nodeId);
      }
    },

    /** The copy that a run has made of a finished node instead of changing it. */
    findCopy: (runId: string, nodeId = '') =>
      canvas.getNode(current().copies.get(`${runId} ${nodeId}`) ?? ''),

    /** The imported nodes that the agent means to make anew. */
    rewordedNodeIds: () => [...current().reworded],
  };
}
