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
  /** The agent's request, which has not been checked yet. */
  transaction: unknown;
  /** The id of the call. A repeated call doesn't create its nodes again. */
  callId: string;
  /** The current canvas, which is not changed. */
  document: CanvasDocument;
  capabilities: CanvasCapabilities;
  referenceAssets?: readonly LibraryAsset[];
  /** The person's choices in the message that the agent is answering. */
  turnIntent?: TurnIntent;
}

export type TransactionDraft = ReturnType<typeof createDraft>;

/** The canvas after the operations so far, and the changes that lead to it. */
export function createDraft({
  callId,
  document: before,
  capabilities,
  referenceAssets = [],
  turnIntent,
}: TransactionInput) {
  let document = before;
  const changes: CanvasChange[] = [];
  /**
   * The new nodes by the agent's names. A Map, since a name may equal that of an object's own property.
   */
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

    /** Creates the id for a node that the agent refers to by this name. */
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
