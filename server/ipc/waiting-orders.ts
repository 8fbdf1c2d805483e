import { Failure } from '../../shared/failure.ts';
import type { ManagedGeneration, NewGeneration } from '../../shared/managed-generations.ts';
import { generationCancelled } from '../../shared/services/follow-task.ts';
import { belongsToOrder } from '../../shared/variation-jobs.ts';
import { awaitManagedAccount } from '../services/providers/managed-provider-credentials.ts';

/** The longest wait for the account service: enough for a router to start. */
const LONGEST_WAIT_MS = 5 * 60_000;

interface WaitingOrder {
  generation: ManagedGeneration;
  cancellation: AbortController;
  turn: Promise<void>;
}

/**
 * Keeps orders that wait for the first answer of the account service. They aren't recorded yet, because
 * nothing was sent: if the wait ends without an answer, the same order can be given again.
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
    /** Resolves when the order can be sent. */
    awaitTurn(order: NewGeneration) {
      const known = orders.get(order.jobId);
      if (known) return known.turn;
      const cancellation = new AbortController();
      const turn = awaitAccount(cancellation).finally(() => orders.delete(order.jobId));
      orders.set(order.jobId, { generation: describe(order), cancellation, turn });
      return turn;
    },
    /** Returns whether the order was waiting. */
    cancelUnsent(orderId: string) {
      const meant = [...orders].filter(([jobId]) => belongsToOrder(jobId, orderId));
      for (const [, { cancellation }] of meant) cancellation.abort();
      return meant.length > 0;
    },
    /** The node's waiting orders, newest first. */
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
