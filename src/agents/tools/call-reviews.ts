import { clampIndex } from '../../../shared/clamp.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { Canvas } from '../../document/store.ts';
import type { AgentMemory } from './agent-memory.ts';
import type { AgentOrders } from './agent-orders.ts';
import { type AskedNodes, findTargets, isSettled, noteAskedNodes } from './asked-nodes.ts';
import type { createPerformer } from './perform-operation.ts';
import { originOf, type ToolCall } from './plan-order.ts';
import type { OperationReader, ToolWish } from './read-operation.ts';
import { isLateDeletion } from './run-record.ts';

/** What a call would come to now. */
export interface CallReview {
  /** Whether it would change or cost anything. Otherwise it is refused, or done already. */
  hasEffect: boolean;
  /** Whether all of it was ordered before, and would be the same again. */
  isRepeated: boolean;
  /** The nodes that it would delete or generate. */
  asked: AskedNodes;
}

/** The node with the settings of the picture or clip that it shows. */
function asShownResult(node: WorkflowNode): WorkflowNode | undefined {
  const { carouselSettings = [], carouselIndex } = node;
  const settings = carouselSettings[clampIndex(carouselIndex, carouselSettings.length)];
  return settings && { ...node, ...settings };
}

const WITHOUT_EFFECT: CallReview = { hasEffect: false, isRepeated: false, asked: {} };

/** Looks at calls before they run, for the questions to the person. */
export function createCallReviews(
  canvas: Canvas,
  memory: AgentMemory,
  orders: AgentOrders,
  readOperation: OperationReader,
  workOut: ReturnType<typeof createPerformer>['workOut'],
) {
  return {
    /** Finds out whether a call is worth asking the person about, and what the question is about. */
    reviewCall(call: ToolCall, runId: string): CallReview {
      const asking = { runId };
      const { operation } = readOperation(call, asking);
      if (!operation) return WITHOUT_EFFECT;
      const result = workOut(operation, call, asking);
      if (!result.ok) return WITHOUT_EFFECT;
      const origin = originOf(call, asking);
      const isLate =
        operation.type === 'deleteNodes' && isLateDeletion(memory.recordOf(runId), origin.answerId);
      if (isLate) return WITHOUT_EFFECT;
      if (operation.type !== 'queueNodes') {
        const asked = noteAskedNodes(findTargets(operation, canvas));
        return { hasEffect: true, isRepeated: false, asked };
      }
      const ids = result.appliedOperations[0]?.nodeIds ?? [];
      const plan = orders.planOrder(operation, ids, origin);
      const isMoot = plan.refusal !== undefined || plan.startedNodeIds.length === 0;
      if (isMoot || orders.isPlaced(origin)) return WITHOUT_EFFECT;
      const wanted = canvas.getNodes(plan.wanted);
      return { hasEffect: true, isRepeated: plan.isRepeated, asked: noteAskedNodes(wanted) };
    },

    /**
     * The nodes that a call would still delete or generate, including inputs that the agent hasn't
     * named. `isSettled` when nothing is left of what was asked.
     */
    findConcernedNodes(call: ToolWish, runId = '', asked?: AskedNodes) {
      const { operation } = readOperation(call, { runId, asked });
      const { originals } = memory.recordOf(runId);
      if (!operation) return { nodes: [], originals, isSettled: false };
      const targets = findTargets(operation, canvas);
      const nodes =
        operation.type === 'queueNodes'
          ? orders.findNodesToGenerate(
              operation,
              targets.map(({ id }) => id),
            )
          : targets;
      const shown = nodes.flatMap((node) => {
        const made = asShownResult(node);
        return made ? [[node.id, made] as const] : [];
      });
      return {
        nodes,
        // Changes of an earlier turn count as well, since the person may have declined them.
        originals: new Map([...originals, ...shown]),
        isSettled: isSettled(operation),
      };
    },
  };
}
