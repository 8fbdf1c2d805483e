import type { AgentToolNodeLabels } from '../../../shared/agent/agent-node-labels.ts';
import type { AgentToolCall } from '../../../shared/agent/run.ts';
import { fieldsOf, filledTextOf } from '../../../shared/fields.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { parseStringList } from '../../agents/tools/tool-operation.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { describeRun } from '../../queue/run-record.ts';
import { describeChanges } from './describe-order.ts';

interface ApprovalTarget {
  nodeId?: string;
  label: string;
  modelLabel?: string;
  /** What will be different from the present result beside the words. */
  changes?: string;
}

const CANVAS_NODE_ID = /^(?:[0-9a-f]{8}-[0-9a-f-]{27,}|agent-[a-z0-9-]+-[0-9a-f]{8})$/i;

/**
 * The nodes that the question names, as the queue will name them. `nodes` are all that the answer would
 * generate or delete, as they are now: the person may have renamed them since.
 */
export function approvalTargets(
  { input }: AgentToolCall,
  labels: AgentToolNodeLabels,
  {
    nodes,
    originals,
  }: { nodes: readonly WorkflowNode[]; originals?: ReadonlyMap<string, WorkflowNode> },
  canvas: NodeIndex,
): ApprovalTarget[] {
  if (nodes.length > 0) {
    return nodes.map((node) => {
      const { title: label, model: modelLabel } = describeRun(node, canvas);
      const before = originals?.get(node.id);
      return {
        nodeId: node.id,
        label,
        modelLabel,
        changes: before && describeChanges(before, node),
      };
    });
  }
  const { targets, nodeIds } = fieldsOf(input);
  const meant: unknown[] = Array.isArray(targets)
    ? targets
    : parseStringList(nodeIds).map((nodeId) => ({ nodeId }));
  return meant.map((target) => {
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
}
