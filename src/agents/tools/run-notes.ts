import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { fieldsOf, listOf } from '../../../shared/fields.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import type { Canvas } from '../../document/store.ts';
import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';
import { nameCopy } from '../../document/transactions/update-nodes.ts';
import type { AgentMemory } from './agent-memory.ts';
import type { Outcome } from './outcome.ts';
import type { ToolWish } from './read-operation.ts';
import {
  noteChange,
  noteCreatedIds,
  noteCreation,
  noteFailedNodes,
  noteFailure,
  noteOrder,
  noteSource,
  type RunRecord,
} from './run-record.ts';

/** The tools whose changes an order can rest on. */
const CHANGING_TOOLS = ['createNodes', 'updateNodes', 'connectNodes', 'disconnectNodes'];

/** What has become of a call. */
export interface CallEnd {
  outcome: Outcome;
  /** What the call meant on the canvas, if it could be read. */
  operation?: CanvasOperation;
  /** The nodes whose prompts the call was not allowed to replace, with the reasons. */
  left?: ReadonlyMap<string, string>;
  /** The nodes of the canvas before the call, if it was run in this window. */
  before?: readonly WorkflowNode[];
}

/** Returns a function that adds a call and its outcome to the record of its run. */
export function createRunNotes(canvas: Canvas, memory: AgentMemory) {
  function noteDone(operation: CanvasOperation, runId: string, { createdNodeIds = {} }: Outcome) {
    memory.noteNames(createdNodeIds);
    const ids = Object.values(createdNodeIds);
    memory.changeRecord(runId, (record) => noteCreatedIds(record, ids));
    if (operation.type === 'createNodes') {
      const { nodes } = operation;
      memory.changeRecord(runId, (record) => noteCreation(record, nodes, createdNodeIds));
    }
    if (operation.type !== 'updateNodes') return;
    for (const [place, update] of operation.updates.entries()) {
      const { nodeId = '' } = update.target;
      const copyId = createdNodeIds[nameCopy(update, nodeId, place)];
      const source = canvas.getNode(nodeId);
      if (copyId && source) {
        memory.noteCopy(runId, nodeId, copyId);
        memory.changeRecord(runId, (record) => noteSource(record, copyId, source));
      } else if (update.patch.prompt) memory.noteReworded(nodeId);
    }
  }

  return function noteCall(call: ToolWish, runId: string, end: CallEnd) {
    const { toolName, input, step } = call;
    const { outcome, operation, left = new Map(), before } = end;
    const change = (note: (record: RunRecord) => RunRecord) => memory.changeRecord(runId, note);
    const nodes = canvas.getNodeIndex();
    if (toolName === 'queueNodes') {
      change((record) => noteOrder(record, outcome.queuedNodeIds ?? [], nodes));
    }
    if (!CHANGING_TOOLS.includes(toolName) || isUserRejectedResult(outcome)) return;
    const changed = changedNodesIn(operation ?? input).map(
      (ref) => memory.findNodeId(ref) ?? (ref.clientRef || ref.nodeId),
    );
    if (!outcome.ok) {
      memory.forgetNames(newNamesIn(input));
      const failure = { step, toolName, reason: outcome.error ?? 'It was refused.' };
      return change((record) => noteFailure(record, changed, failure));
    }
    change((record) => noteChange(record, changed, before && indexNodes(before), nodes));
    for (const [nodeId, reason] of left) {
      change((record) => noteFailedNodes(record, [nodeId], reason));
    }
    if (operation) noteDone(operation, runId, outcome);
  };
}

/** The nodes that a change is about, also in an input that was refused because it is invalid. */
const changedNodesIn = (input: unknown) => {
  if (typeof input === 'string') return targetsInText(input);
  const { updates, connections } = fieldsOf(input);
  return [...listOf(updates), ...listOf(connections)].map((one) => {
    const { nodeId, clientRef } = fieldsOf(fieldsOf(one).target);
    return { nodeId: String(nodeId ?? ''), clientRef: String(clientRef ?? '') };
  });
};

/** The targets in the text of a call that breaks off. */
const targetsInText = (text: string) =>
  [...text.matchAll(/"target"\s*:\s*\{\s*"(?:nodeId|clientRef)"\s*:\s*"([^"]+)"/g)].map(
    ([, name = '']) => ({ nodeId: name, clientRef: name }),
  );

const newNamesIn = (input: unknown) =>
  listOf(fieldsOf(input).nodes).map((node) => String(fieldsOf(node).clientRef));
