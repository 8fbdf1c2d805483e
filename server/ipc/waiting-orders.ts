import { Failure } from '../../shared/failure.ts';
import type { ManagedGeneration, NewGeneration } from '../../shared/managed-generations.ts';
import { generationCancelled } from '../../shared/services/follow-task.ts';
import { belongsToOrder } from '../../shared/variation-jobs.ts';
import { awaitManagedAccount } from '../services/providers/managed-provider-credentials.ts';

/** Time for a router to start, and for the window to try the account service a few times. */
const LONGEST_WAIT_MS = 5 * 60_000;

interface WaitingOrder {
  generation: ManagedGeneration;
  recall: AbortController;
  turn: Promise<void>;
}

/**
 * Orders that were given before the account service answered for the first time. Nothing has been
 * sent for them, so they are on no record: whatever ends the wait, the same order may come again.
 */
export function createWaitingOrders() {
  const orders = new Map<string, WaitingOrder>();

  async function awaitAccount({ signal }: AbortController) {
    const isSignedIn = await awaitManagedAccount({ limitMs: LONGEST_WAIT_MS, signal }).catch(
      (error) => {
        throw signal.aborted ? generationCancelled() : error;
      },
    );
    if (isSignedIn) return;
    throw new Failure('Sign in to use the Morlavex models. Nothing was ordered.', {
      code: 'REAUTHENTICATION_REQUIRED',
    });
  }

  return {
    /** Resolves when the order may go out. */
    awaitTurn(order: NewGeneration) {
      const known = orders.get(order.jobId);
      if (known) return known.turn;
      const recall = new AbortController();
      const turn = awaitAccount(recall).finally(() => orders.delete(order.jobId));
      orders.set(order.jobId, { generation: describe(order), recall, turn });
      return turn;
    },
    recall(orderId: string) {
      for (const [jobId, { recall }] of orders) if (belongsToOrder(jobId, orderId)) recall.abort();
    },
    /** Newest first. */
    ofNode: (nodeId: string, workflowId = '') =>
      [...orders.values()]
        .map(({ generation }) => generation)
        .filter((one) => one.nodeId === nodeId && (!workflowId || one.workflowId === workflowId))
        .reverse(),
  };
}

function describe(order: NewGeneration): ManagedGeneration {
  const now = new Date().toISOString();
  return {
    ...order,
    startedAt: now,
    updatedAt: now,
    status: 'running',
    userId: null,
    providerTaskId: null,
    providerTaskKind: null,
    result: null,
    failure: null,
    report: { phase: 'preparing', label: 'Connecting to your account' },
  };
}
