import type { NodeRef } from '../../../shared/agent/node-schema.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { Canvas } from '../../document/store.ts';
import { EMPTY_RECORD, type RunRecord } from './run-record.ts';

export type AgentMemory = ReturnType<typeof createAgentMemory>;

/**
 * Remembers what one agent has done on the open canvas. On another canvas, it starts empty. `hasTurns` says
 * whether each of its runs answers one message of the person. An outside agent has a single run for as
 * long as it is connected, so what it does again there is no mistake.
 */
export function createAgentMemory(
  canvas: Canvas,
  { hasTurns = false }: { hasTurns?: boolean } = {},
) {
  let memory = startEmpty();

  function startEmpty(clientRefs: Iterable<readonly [string, string]> = []) {
    const { openings } = canvas.getState();
    /** The nodes that the latest creating call has made, at the places where an agent has put them. */
    const latest: readonly WorkflowNode[] = [];
    /** For finished clips that an update has copied instead of changing: the ids of the copies. */
    const copies = new Map<string, string>();
    /** The imported nodes that the agent has given a prompt: it means to change their media. */
    const reworded = new Set<string>();
    /** The agent's names for nodes that it has tried to create in vain. */
    const unmade = new Set<string>();
    const records = new Map<string, RunRecord>();
    const names = { clientRefs: new Map(clientRefs), unmade };
    return { openings, ...names, latest, copies, reworded, records };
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

  /** The only node with this title or number, unless the agent means a new one of its own by that. */
  function findByTitle(name: string) {
    if (!name || current().unmade.has(name)) return undefined;
    const { nodes } = canvas.getState();
    const titled = nodes.filter(({ title, calloutCode }) => [title, calloutCode].includes(name));
    return titled.length === 1 ? titled[0]?.id : undefined;
  }

  return {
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

    noteLatestNodes(ids: readonly string[]) {
      current().latest = canvas.getNodes(ids);
    },

    noteNames(createdNodeIds: Readonly<Record<string, string>>) {
      const { clientRefs, unmade } = current();
      for (const [name, id] of Object.entries(createdNodeIds)) {
        clientRefs.set(name, id);
        unmade.delete(name);
      }
    },

    /** Notes where the latest nodes are now, after the agent has moved some of them. */
    noteMovedNodes(movedIds: readonly string[]) {
      const own = current();
      own.latest = own.latest.map(
        (node) => (movedIds.includes(node.id) && canvas.getNode(node.id)) || node,
      );
    },

    /** Forgets names that a refused call has used anew, since they no longer mean the earlier nodes. */
    forgetNames(names: readonly string[]) {
      const { clientRefs, unmade } = current();
      for (const name of names) {
        clientRefs.delete(name);
        unmade.add(name);
      }
    },

    /**
     * The id of a node. Some models write their own name for a node where its id belongs, or what people call
     * it.
     */
    findNodeId({ nodeId = '', clientRef = '' }: NodeRef) {
      const { clientRefs } = current();
      const id = canvas.getNode(nodeId)?.id ?? clientRefs.get(nodeId) ?? clientRefs.get(clientRef);
      return id ?? (hasTurns ? findByTitle(nodeId || clientRef) : undefined);
    },

    /** Whether this is the agent's name for a node that another run has created. */
    isOldName({ nodeId = '', clientRef = '' }: NodeRef, runId: string) {
      const { clientRefs, records } = current();
      const id = clientRefs.get(nodeId) ?? clientRefs.get(clientRef);
      const isName = id !== undefined && !canvas.getNode(nodeId);
      return hasTurns && isName && !records.get(runId)?.createdIds.has(id);
    },

    noteCopy(runId: string, nodeId: string, copyId: string) {
      current().copies.set(`${runId} ${nodeId}`, copyId);
    },

    /**
     * The latest copy that a run has made of a finished clip. The clip's own id means the copy from then
     * on; in a run without end, only until the copy is generated.
     */
    findCopy(runId: string, nodeId: string) {
      const { copies } = current();
      const copyOf = (id: string) => canvas.getNode(copies.get(`${runId} ${id}`) ?? '');
      let copy = copyOf(nodeId);
      for (let next = copy; next; next = copyOf(next.id)) copy = next;
      return hasTurns || copy?.status === 'idle' ? copy : undefined;
    },

    noteReworded: (nodeId: string) => void current().reworded.add(nodeId),

    recordOf: (runId: string) => current().records.get(runId) ?? EMPTY_RECORD,

    changeRecord(runId: string, change: (record: RunRecord) => RunRecord) {
      const { records } = current();
      if (hasTurns) records.set(runId, change(records.get(runId) ?? EMPTY_RECORD));
    },

    /** The imported nodes that the agent means to make anew. */
    rewordedNodeIds: () => [...current().reworded],
  };
}
