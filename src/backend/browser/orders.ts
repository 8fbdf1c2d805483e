import { Failure } from '../../../shared/failure.ts';
import type {
  GenerationResult,
  GenerationStatusResponse,
} from '../../../shared/generation-answers.ts';
import type {
  ImageGenerationRequest,
  VideoGenerationRequest,
} from '../../../shared/generation-requests.ts';
import type { Payload } from '../../../shared/ipc-contracts.ts';
import { pause } from '../../../shared/pause.ts';
import { ORDER_FORGOTTEN } from '../../../shared/services/paid-request.ts';
import { askBackend } from './ask-backend.ts';

/**
 * How long the backend may take to answer an order. A browser keeps only six requests open to one server,
 * so six running generations would hold up everything else, such as saving.
 */
const ANSWER_WITHIN_MS = 3000;
const ASK_AGAIN_MS = 1000;

type Order = Payload<'generation-status'>;

/** One request for all nodes, because of the same limit. */
export const backendStatuses = (nodes: Order[]) =>
  askBackend<(GenerationStatusResponse | null)[]>('/api/generation-statuses', {
    body: { nodes },
    fallback: 'Failed to fetch generation status',
  });

interface FollowedOrder {
  order: Order;
  end(status: GenerationStatusResponse): void;
}

const followed = new Set<FollowedOrder>();

/** Asks for all running orders together until they have ended, also while the backend is away. */
async function followOrders() {
  while (followed.size > 0) {
    await pause(ASK_AGAIN_MS);
    const asked = [...followed];
    const statuses = await backendStatuses(asked.map(({ order }) => order)).catch(() => []);
    for (const [index, one] of asked.entries()) {
      const status = statuses[index];
      if (!status || status.status === 'pending') continue;
      followed.delete(one);
      one.end(status);
    }
  }
}

const outcomeOf = (order: Order) =>
  new Promise<GenerationStatusResponse>((end) => {
    followed.add({ order, end });
    if (followed.size === 1) void followOrders();
  });

/**
 * Sends an order to the backend and returns its result. The backend continues the order when the
 * connection breaks, and even after a restart.
 */
export async function orderAtBackend(
  path: string,
  body: ImageGenerationRequest | VideoGenerationRequest,
  fallback: string,
): Promise<GenerationResult> {
  const { nodeId, workflowId, jobId } = body;
  const isKnown = nodeId && jobId;
  let trouble = new Failure(ORDER_FORGOTTEN);
  try {
    const patience = isKnown ? `?answerWithinMs=${ANSWER_WITHIN_MS}` : '';
    const answer = await askBackend<GenerationResult>(path + patience, { body, fallback });
    if (answer.status !== 'pending' || !isKnown) return answer;
  } catch (error) {
    if ((error as Failure).code !== 'BACKEND_UNREACHABLE' || !isKnown) throw error;
    trouble = new Failure(
      'The server of this page was away, so nothing was ordered. Generate it again.',
      { cause: error },
    );
  }
  const { status, ...outcome } = await outcomeOf({ nodeId, workflowId, jobId });
  if (status === 'success') return { status, ...outcome };
  if (status === 'none') throw trouble;
  throw new Failure(outcome.errorMessage || fallback, outcome.failure);
}
