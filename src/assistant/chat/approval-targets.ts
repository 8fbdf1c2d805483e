import {
  type AgentToolNodeLabels,
  safeNodeLabel,
} from '../../../shared/agent/agent-node-labels.ts';
import type { AgentToolCall } from '../../../shared/agent/run.ts';
import { fieldsOf, filledTextOf } from '../../../shared/fields.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { parseStringList } from '../../agents/tool-operation.ts';

export interface ApprovalTarget {
  nodeId?: string;
  label: string;
  modelLabel?: string;
}

const CANVAS_NODE_ID = /^(?:[0-9a-f]{8}-[0-9a-f-]{27,}|agent-[a-z0-9-]+-[0-9a-f]{8})$/i;

/** The nodes that the question names. `nodesToMake` are all nodes that would be generated. */
export function approvalTargets(
  { input }: AgentToolCall,
  labels: AgentToolNodeLabels,
  nodesToMake: readonly WorkflowNode[] = [],
): ApprovalTarget[] {
  const { targets, nodeIds } = fieldsOf(input);
  const meant: unknown[] = Array.isArray(targets)
    ? targets
    : parseStringList(nodeIds).map((nodeId) => ({ nodeId }));
  const named = meant.map((target) => {
    const { nodeId, clientRef } = fieldsOf(target);
    const key = filledTextOf(target) ?? filledTextOf(nodeId) ?? filledTextOf(clientRef) ?? '';
    const entry = labels.get(key);
    return {
      nodeId: entry?.nodeId ?? (CANVAS_NODE_ID.test(key) ? key : undefined),
      label: entry?.label ?? 'Untitled node',
      // For a node that was just created, only its id is known here.
      modelLabel: entry?.modelLabel ?? labels.get(entry?.nodeId ?? '')?.modelLabel,
    };
  });
  const namedIds = new Set(named.map(({ nodeId }) => nodeId));
  const needed = nodesToMake.filter(({ id }) => !namedIds.has(id));
  // A finished clip whose prompt was changed is not in this set: its copy is generated.
  const idsToMake = new Set(nodesToMake.map(({ id }) => id));
  const isMeant = ({ nodeId }: ApprovalTarget) =>
    !nodeId || idsToMake.size === 0 || idsToMake.has(nodeId);
  return [...named.filter(isMeant), ...needed.map((node) => describeNode(node, labels))];
}

function describeNode({ id, title, type, calloutCode }: WorkflowNode, labels: AgentToolNodeLabels) {
  const { label = safeNodeLabel(title, type, calloutCode), modelLabel } = labels.get(id) ?? {};
  return { nodeId: id, label, modelLabel };
}
