/*
 * Turns an agent's wish to generate nodes into a request to the queue, or into a refusal with its
 * reason. The planner first splits the targets into wanted and left out, and what the agent hears
 * of this is noted even if the order is then refused. Wanted nodes whose words are still being
 * typed are held back one by one, and the rest goes to the queue. Memory and known nodes are
 * shared with the planner, so what one order notes there is at hand for later ones.
 */
import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import { hasRequiredPrompt } from '../../generation/required-prompt.ts';
import type { QueueJob } from '../../queue/queue-job.ts';
import type { AgentMemory } from './agent-memory.ts';
import type { KnownNodes } from './known-nodes.ts';
import { type Outcome, refuse, warn } from './outcome.ts';
import {
  createOrderPlanner,
  FINISHED,
  listReasons,
  ORDERED_BEFORE,
  type OrderDependencies,
  type OrderOrigin,
  type OrderPlan,
  PHOTO_IS_UNUSED,
  PICTURE_IS_UNUSED,
  type QueueNodes,
  queueRunOf,
} from './plan-order.ts';
import { noteOrder, noteTold, UNUSED_PICTURE } from './run-record.ts';

/**
 * Used as the refusal when nothing else remains, and as the reason for a single node when the
 * others are queued.
 */
const WORDS_ARE_TYPED =
  'The person is typing the words for this right now, so it was not queued. Queue it again once they have finished.';

/**
 * Reasons that put the node's id into the run's record; those about pictures put in one common
 * mark instead.
 */
const ALREADY_MADE = [ORDERED_BEFORE, FINISHED];
const ABOUT_PICTURES = [PICTURE_IS_UNUSED, PHOTO_IS_UNUSED];

const BEING_MADE = 'You have ordered this already, and it is being generated.';

const WAITS_FOR_PERSON = 'This waits in the queue until the person starts it.';

export type AgentOrders = ReturnType<typeof createAgentOrders>;

/** Orders the generations that one agent asks for. */
export function createAgentOrders(
  dependencies: OrderDependencies,
  memory: AgentMemory,
  known: KnownNodes,
) {
  const { canvas, queue, findUnfinishedNodeId } = dependencies;
  const { planOrder, describeOrder, isPlaced } = createOrderPlanner(dependencies, memory, known);

  /** Whether one of the nodes to generate would get words that the person is still typing. */
  function needsUnfinishedWords(operation: QueueNodes, nodeId: string) {
    const unfinished = findUnfinishedNodeId();
    if (unfinished === undefined) return false;
    // The queue lists whatever it would start for this target, inputs included. If a clip needs a
    // picture that is yet to be made, and the picture's text is being typed, the clip has to wait
    // as well.
    return queue
      .findNodesToStart(describeOrder(operation, [nodeId]))
      .some((id) => id === unfinished || canvas.getNode(id)?.parentIds.includes(unfinished));
  }

  /** Whether the run itself has ordered all of these nodes, which are being generated. */
  const isOwnOrder = (nodeIds: readonly string[], { runId }: OrderOrigin) =>
    nodeIds.every((id) => {
      const node = canvas.getNode(id);
      return node && isNodeAtWork(node) && memory.recordOf(runId).orders.has(id);
    });

  /** Remembers what the agent is told. If it orders finished nodes again, the person is asked. */
  function noteLeftOut(
    { leftOut }: OrderPlan,
    targetNodeIds: readonly string[],
    { runId, answerId }: OrderOrigin,
  ) {
    // Has to be read before the next call, which stores the present results as known. Further
    // calls of the same answer still count them as newer, but a later answer does not.
    const made = targetNodeIds.filter((id) => known.hasNewerResult(id, answerId));
    known.noteToldResults(made, answerId);
    // With a left out as ordered before, b for an unused picture and c for another reason, this
    // gives a and UNUSED_PICTURE; the empty list drops c.
    const news = [...leftOut].flatMap(([id, reason]) => {
      if (ALREADY_MADE.includes(reason)) return id;
      return ABOUT_PICTURES.includes(reason) ? UNUSED_PICTURE : [];
    });
    const nodes = canvas.getNodeIndex();
    // Has no effect for an agent without turns, since the memory keeps no records of its runs.
    memory.changeRecord(runId, (record) =>
      noteTold(noteOrder(record, made, nodes), [...made, ...news], answerId),
    );
  }

  return {
    planOrder,
    isPlaced,

    order(operation: QueueNodes, targetNodeIds: readonly string[], origin: OrderOrigin): Outcome {
      const plan = planOrder(operation, targetNodeIds, origin);
      // Comes before the refusals below, so that a refused order is remembered as well.
      noteLeftOut(plan, targetNodeIds, origin);
      // Lists all targets as skipped, also those that the plan had already left out, so none goes
      // unanswered.
      const refuseAll = (reason: string, skipped?: Outcome['skipped']): Outcome => ({
        ...refuse(reason, skipped),
        queuedNodeIds: [],
        skippedNodeIds: [...targetNodeIds],
      });
      if (plan.refusal !== undefined) return refuseAll(plan.refusal, plan.skipped);
      if (plan.isRepeated) return refuseAll(ORDERED_BEFORE, 'needless');
      // Each node is checked by itself, so one that waits for words doesn't hold up the others. If
      // a and b are wanted and only a waits, b is still ordered.
      const typed = plan.wanted.filter((id) => needsUnfinishedWords(operation, id));
      if (typed.length === plan.wanted.length) return refuseAll(WORDS_ARE_TYPED);
      if (plan.startedNodeIds.length === 0 && isOwnOrder(plan.wanted, origin)) {
        // The later fields replace those of the refusal: the call succeeds without an error,
        // though nothing is queued, because the agent gets what it wanted anyway.
        return {
          ...refuseAll(BEING_MADE, 'needless'),
          ok: true,
          error: undefined,
          warnings: [warn('beingMade', BEING_MADE)],
        };
      }

      const ordered = plan.wanted.filter((id) => !typed.includes(id));
      // The ids stand after the spread, so that they win over any targets in the planned request.
      const answer = queue.triggerQueue({ ...plan.request, targetNodeIds: ordered });
      // Takes the ids that the queue has accepted, not those asked for. The agent expects new
      // results for them, so these must not count later as made by somebody else.
      known.noteOrderedNodes(answer.enqueuedNodeIds);
      const leftOut = [...plan.leftOut, ...typed.map((id) => [id, WORDS_ARE_TYPED] as const)];
      // Only an explicit false means waiting; a request without autoStart gets no such warning.
      const isHeld = answer.ok && plan.request.autoStart === false;
      return {
        ok: answer.ok,
        ...(answer.error && { error: answer.error }),
        queuedNodeIds: [...answer.enqueuedNodeIds],
        skippedNodeIds: [...answer.skippedNodeIds, ...leftOut.map(([id]) => id)],
        ...(answer.runId && { queueRunId: answer.runId }),
        warnings: [
          ...(leftOut.length > 0 ? [warn('leftOut', listReasons(leftOut))] : []),
          ...(isHeld ? [warn('held', WAITS_FOR_PERSON)] : []),
        ],
      };
    },

    /** The nodes that an order would generate, including inputs that the agent hasn't named. */
    findNodesToGenerate(operation: QueueNodes, targetNodeIds: readonly string[]) {
      const index = canvas.getNodeIndex();
      // Ids that are missing from the index drop out here.
      return (
        queue
          .findNodesToStart(describeOrder(operation, targetNodeIds))
          .flatMap((id) => index.get(id) ?? [])
          // The others fail before they cost anything.
          .filter((node) => hasRequiredPrompt(node, index))
      );
    },
  };
}

/** Whether a run of an agent has asked for this generation. */
export const isQueuedBy = (agentRunId: string, { runId, releasedBy = '' }: QueueJob) =>
  [runId, releasedBy].some((id) => id.startsWith(queueRunOf(`${agentRunId}-`)));
