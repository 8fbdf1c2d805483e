/*
 * Turns the loose input of a canvas tool call into an operation, and later swaps the agent's node
 * references in a typed operation for ids. The first step copies just the fields that belong to
 * the tool and validates nothing, so its result can hold undefined or malformed values. The second
 * step relies on the lists being present, so a check has to come between the two.
 */
import type { NodeRef } from '../../../shared/agent/node-schema.ts';
import type { CanvasToolName } from '../../../shared/agent/tool-names.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';

/** The operation of a tool call, not checked yet. Undefined for tools that change nothing. */
export function toolCallToOperation(toolName: string, input: unknown) {
  const { nodes, updates, connections, targets, nodeIds, ...queue } = fieldsOf(input);
  const type = toolName;
  const canvasTool = toolName as CanvasToolName;
  switch (canvasTool) {
    case 'createNodes':
      return { type, nodes };
    case 'updateNodes':
      return { type, updates };
    case 'connectNodes':
    case 'disconnectNodes':
      return { type, connections };
    case 'deleteNodes':
      return { type, targets };
    case 'queueNodes': {
      const { mode, autoStart, failurePolicy } = queue;
      // `targets` wins whenever it is an array, even an empty one. Otherwise `nodeIds` counts:
      // `["a","b"]` as JSON text gives `[{ nodeId: 'a' }, { nodeId: 'b' }]`.
      const named = parseStringList(nodeIds).map((nodeId) => ({ nodeId }));
      return {
        type,
        mode,
        autoStart,
        failurePolicy,
        targets: Array.isArray(targets) ? targets : named,
      };
    }
    case 'readImageNodes':
      return undefined;
    default:
      // Fails type checking when a canvas tool has no case above. Other names still get here at
      // run time, since the cast checks nothing.
      canvasTool satisfies never;
      return undefined;
  }
}

/** Reads a list. Language models write lists as arrays, as JSON text or separated by commas. */
export function parseStringList(value: unknown): string[] {
  if (Array.isArray(value)) {
    return value.filter((item) => typeof item === 'string' && item.trim() !== '');
  }
  if (typeof value !== 'string') return [];
  const list = parseJson(value);
  // The parsed array takes the branch for arrays, which drops blank items and those that aren't
  // strings.
  if (Array.isArray(list)) return parseStringList(list);
  return value
    .split(',')
    .map((item) => item.trim())
    .filter(Boolean);
}

/** Replaces the agent's names for nodes by their ids, as far as `findNodeId` knows them. */
export function resolveNames(
  operation: CanvasOperation,
  findNodeId: (ref: NodeRef) => string | undefined,
): CanvasOperation {
  const resolve = (ref: NodeRef): NodeRef => {
    const nodeId = findNodeId(ref);
    // An unknown reference stays as it is, so no entry is lost.
    return nodeId ? { nodeId } : ref;
  };
  const resolveEnds = <Ends extends { source: NodeRef; target: NodeRef }>(ends: Ends) => ({
    ...ends,
    source: resolve(ends.source),
    target: resolve(ends.target),
  });
  switch (operation.type) {
    case 'updateNodes': {
      const updates = operation.updates.map((one) => ({ ...one, target: resolve(one.target) }));
      return { ...operation, updates };
    }
    case 'connectNodes':
      return { ...operation, connections: operation.connections.map(resolveEnds) };
    case 'disconnectNodes':
      return { ...operation, connections: operation.connections.map(resolveEnds) };
    case 'deleteNodes':
    case 'queueNodes':
      return { ...operation, targets: operation.targets.map(resolve) };
    default:
      return operation;
  }
}
