import type { CanvasCapabilities } from '../../../shared/agent/canvas-context.ts';
import type { NodeRef } from '../../../shared/agent/node-schema.ts';
import type { TurnIntent } from '../../../shared/agent/run.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { applyChanges, type CanvasChange, type CanvasDocument } from '../document.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { createAgentNodeId } from './agent-node-id.ts';
import { TransactionRefusal } from './transaction-result.ts';

export interface TransactionInput {
  /** Comes from an agent, so it may be anything. */
  transaction: unknown;
  /** Tells it from all others. One that comes again makes no second copy of its nodes. */
  callId: string;
  /** The canvas as it is; it stays as it is. */
  document: CanvasDocument;
  capabilities: CanvasCapabilities;
  referenceAssets?: readonly LibraryAsset[];
  /** What the person chose in the message that the agent is answering. */
  turnIntent?: TurnIntent;
}

export type TransactionDraft = ReturnType<typeof createDraft>;

/** The canvas as the operations so far would leave it, and the changes that lead there. */
export function createDraft({
  callId,
  document: before,
  capabilities,
  referenceAssets = [],
  turnIntent,
}: TransactionInput) {
  let document = before;
  const changes: CanvasChange[] = [];
  /** By the agent's names, which may be those of an object's own methods. */
  const createdNodeIds = new Map<string, string>();

  return {
    capabilities,
    referenceAssets,
    turnIntent,
    changes,
    createdNodeIds,
    document: () => document,
    nodes: (): NodeIndex => indexNodes(document.nodes),

    change(...next: CanvasChange[]) {
      document = applyChanges(document, next);
      changes.push(...next);
    },

    find({ nodeId, clientRef = '' }: NodeRef): WorkflowNode | undefined {
      return indexNodes(document.nodes).get(nodeId ?? createdNodeIds.get(clientRef) ?? '');
    },

    isThere: (clientRef: string) =>
      indexNodes(document.nodes).has(createAgentNodeId(clientRef, callId)),

    /** An id for a node that the agent calls by this name from now on. */
    name(clientRef: string) {
      if (createdNodeIds.has(clientRef)) {
        throw new TransactionRefusal('clientRefDuplicate', `Duplicate clientRef "${clientRef}"`);
      }
      const id = createAgentNodeId(clientRef, callId);
      createdNodeIds.set(clientRef, id);
      return id;
    },
  };
}
