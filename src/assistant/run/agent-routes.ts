/*
 * Wraps the backend's requests for agent runs: starting, reading, listing, resuming, cancelling
 * and deleting. Most answers pass through `read`, which returns the body or throws a `Failure`
 * with the status. Tool results and cancellations are repeated instead, as a run depends on their
 * arrival, and `resume` hands back the bare response.
 */
import type {
  AgentRun,
  AgentRunRequest,
  AgentRunSummary,
  AgentToolResult,
} from '../../../shared/agent/run.ts';
import { Failure } from '../../../shared/failure.ts';
import { fieldsOf, filledTextOf, textOf } from '../../../shared/fields.ts';
import { pause } from '../../../shared/pause.ts';
import type { AssistantEnvironment } from './environment.ts';

const RUNS = '/api/new-agent/runs';
/**
 * One entry for each attempt: at once, then after 250 ms, then after another 750 ms.
 */
const PAUSES_BEFORE_POSTING_MS = [0, 250, 750];

type PostedResult = Omit<AgentToolResult, 'nodes'>;

export type AgentRoutes = ReturnType<typeof createAgentRoutes>;

export function createAgentRoutes(fetchBackend: AssistantEnvironment['fetch']) {
  const post = (path: string, body?: object) =>
    fetchBackend(path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body ?? {}),
    });

  // `what` begins the error message: a 503 for 'History' gives "History failed (503). Check your
  // connection and try again." The type of the answer is only asserted, not checked.
  async function read<Answer>(answer: Response, what: string) {
    // An error page that isn't JSON mustn't hide the status, so a failed parse is swallowed.
    const body = fieldsOf(await answer.json().catch(() => undefined));
    if (answer.ok) return body as Answer;
    const advice = answer.status === 503 ? '. Check your connection and try again.' : '';
    throw new Failure(`${what} failed (${answer.status})${advice}`, {
      statusCode: answer.status,
      code: filledTextOf(body.code),
    });
  }

  const runsOf = (filter: Record<string, string>) => `${RUNS}?${new URLSearchParams(filter)}`;

  return {
    start: async (request: AgentRunRequest) =>
      read<AgentRun>(await post(RUNS, request), 'New agent run'),

    getRun: async (runId: string) =>
      read<AgentRun>(await fetchBackend(`${RUNS}/${runId}`), 'Saved run'),

    async list(workflowId: string) {
      const answer = await fetchBackend(runsOf({ workflowId }));
      return (await read<{ runs: AgentRunSummary[] }>(answer, 'History')).runs;
    },

    async listTurns(workflowId: string, conversationId: string) {
      const answer = await fetchBackend(runsOf({ workflowId, conversationId, include: 'full' }));
      return (await read<{ runs: AgentRun[] }>(answer, 'History')).runs;
    },

    async deleteConversation(workflowId: string, conversationId: string) {
      const path = runsOf({ workflowId, conversationId });
      await read(await fetchBackend(path, { method: 'DELETE' }), 'Delete');
    },

    /** Sends a tool's result, several times if needed. The backend counts it only once. */
    async postToolResult(runId: string, toolCallId: string, result: PostedResult) {
      // Keeps the latest failure, which is thrown once the attempts are used up.
      let failure: unknown;
      for (const ms of PAUSES_BEFORE_POSTING_MS) {
        if (ms > 0) await pause(ms);
        try {
          const answer = await post(`${RUNS}/${runId}/tool-results`, { toolCallId, result });
          // Any other status is tried again just like a lost connection, including a refusal such
          // as 400.
          if (answer.ok) return;
          const { error } = fieldsOf(await answer.json().catch(() => undefined));
          const { status: statusCode } = answer;
          failure = new Failure(textOf(error) || `Tool result rejected (${statusCode})`, {
            statusCode,
          });
        } catch (error) {
          failure = error;
        }
      }
      throw failure ?? new Failure('Failed to submit tool result');
    },

    // Doesn't throw for an error status; the caller has to look at `ok`.
    resume: (runId: string, signIn: { idToken: string; timezone?: string }) =>
      post(`${RUNS}/${runId}/resume`, signIn),

    /** Repeats the request until it has arrived: a run that isn't cancelled goes on costing money. */
    async cancel(runId: string) {
      // Six attempts, with 18 seconds of pauses in total if none arrives.
      for (const ms of [0, 250, 750, 2000, 5000, 10_000]) {
        await pause(ms);
        // Any status below 500 counts as arrived, even a 404, since the backend has then answered.
        // False tells the caller that no attempt got that far.
        const hasArrived = await post(`${RUNS}/${runId}/cancel`).then(
          ({ status }) => status < 500,
          () => false,
        );
        if (hasArrived) return true;
      }
      return false;
    },
  };
}
