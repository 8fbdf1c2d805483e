/*
 * Maps HTTP requests onto one assistant: its runs are started, listed, resumed, cancelled and
 * deleted, their events are streamed, and the state kept for a workflow is read and updated. The
 * handlers hold no data of their own. They check or normalise the input, call the agent or its run
 * and state stores, and answer with JSON, except for the event stream. Bodies are read as already
 * parsed, so a body parser has to run before these routes.
 */
import { Router } from 'express';
import type { AgentRunEvent, AgentToolResult } from '../../shared/agent/run.ts';
import { Failure } from '../../shared/failure.ts';
import {
  asObject,
  type Fields,
  fieldsOf,
  filledTextOf,
  listOf,
  textOf,
} from '../../shared/fields.ts';
import type { NewAgent } from '../new-agent/index.ts';
import { getNewAgentModelStatus } from '../new-agent/model/index.ts';
import { validateSkills } from '../new-agent/prompt/skills.ts';
import type { NewRunRequest } from '../new-agent/runs/run-start.ts';
import { makeAutomaticTakeReview } from '../new-agent/tools/take-review.ts';
import { getNewAgentToolDefinitions } from '../new-agent/tools/tool-contract.ts';
import { loggingFailures } from './logged-failures.ts';
import { streamRunEvents } from './run-event-stream.ts';

interface OneRun {
  runId: string;
}

/** Routes through which the window uses the assistant. */
export function newAgentRoutes(agent: NewAgent) {
  const { runs, states } = agent;
  const routes = Router();

  routes.get('/health', (_request, response) => {
    const model = getNewAgentModelStatus();
    const tools = getNewAgentToolDefinitions();
    // Here ok tells only that the server answers. It is true whatever the model status or the
    // skill check holds, so a caller has to read those fields too.
    response.json({ ok: true, runner: 'new-agent', model, tools, skills: validateSkills() });
  });

  routes
    .route('/runs')
    .get((request, response) => {
      // Only the exact value counts: include=full sets the flag, while include=true or no value
      // leaves it false.
      const full = request.query.include === 'full';
      response.json({ runs: runs.listRuns({ ...filterOf(request.query), full }) });
    })
    .post(
      loggingFailures(
        '[New Agent] start run failed:',
        async (request, response) => {
          const body = fieldsOf(request.body);
          requireContent(body);
          response.json(await agent.startNewAgentRun(body as unknown as NewRunRequest));
        },
        { ownStatus: true },
      ),
    )
    .delete((request, response) => {
      response.json(agent.deleteRuns(filterOf(request.query)));
    });

  // Throws instead of returning nothing, so callers use the result unchecked. The event route
  // relies on this happening before the stream sends its headers, while a 404 can still be given.
  const findRun = (runId: string) => {
    const run = runs.getRun(runId);
    if (run) return run;
    throw new Failure('Run not found', { statusCode: 404 });
  };
  routes.get('/runs/:runId', (request, response) => {
    response.json(runs.serializeRun(findRun(request.params.runId)));
  });
  routes.get('/runs/:runId/events', (request, response) => {
    const run = findRun(request.params.runId);
    // Called after each event is handed to the response, so the cursor marks what was written, not
    // what the window has handled. The first calls can come before streamRunEvents returns,
    // because it sends waiting events at once.
    const onSent = ({ eventId }: AgentRunEvent) =>
      states.recordReplayCursor(run.workflowId, run.runId, eventId);
    streamRunEvents(request, response, { run, bus: agent.bus, onSent });
  });

  routes.post(
    '/runs/:runId/tool-results',
    loggingFailures<OneRun>('[New Agent] submit tool result failed:', (request, response) => {
      const { toolCallId, result } = fieldsOf(request.body);
      const id = textOf(toolCallId);
      const given = asObject(result) as AgentToolResult | undefined;
      if (!id || !given) {
        // One field is named at a time: if both are missing, the error is about toolCallId.
        const missing = id ? 'result' : 'toolCallId';
        response.status(400).json({ error: `${missing} is required` });
        return;
      }
      const answer = agent.submitNewAgentToolResult(request.params.runId, id, given);
      response.status(answer.ok ? 200 : 409).json(answer);
    }),
  );
  routes.post('/runs/:runId/resume', async (request, response) => {
    const signIn = fieldsOf(request.body);
    response.json(await agent.resumeNewAgentGenerationRun(request.params.runId, signIn));
  });
  routes.post('/runs/:runId/cancel', (request, response) => {
    const answer = agent.cancelNewAgentRun(request.params.runId);
    response.status(answer.ok ? 200 : 404).json(answer);
  });

  routes.get('/workflows/:workflowId/state', (request, response) => {
    response.json({ state: agent.reconcileGenerationLedger(request.params.workflowId) });
  });
  routes.post('/workflows/:workflowId/queue-ledger', (request, response) => {
    const state = states.recordQueueSnapshot(request.params.workflowId, request.body);
    response.json({ ok: true, state });
  });
  routes.post('/workflows/:workflowId/video-projects/:projectId', (request, response) => {
    const { workflowId, projectId } = request.params;
    const body = fieldsOf(request.body);
    // The capsule may come wrapped or bare: {capsule: {a: 1}} passes on {a: 1}, and {a: 1} without
    // a capsule field is passed on whole.
    const state = states.upsertVideoProjectState(workflowId, projectId, body.capsule ?? body);
    response.json({ ok: true, projectState: state.videoProjects[projectId], state });
  });
  routes.post('/workflows/:workflowId/take-reviews', (request, response) => {
    const review = makeAutomaticTakeReview(request.body);
    const state = states.recordTakeReview(request.params.workflowId, review);
    // Reads the review back from the returned state, which relies on the newest one being last in
    // the list.
    response.json({ ok: true, review: state.takeReviews.at(-1), state });
  });

  return routes;
}

/**
 * Listing and deleting runs share this, so both read the same two query fields in the same way.
 */
const filterOf = (query: Fields) => ({
  workflowId: filledTextOf(query.workflowId),
  conversationId: filledTextOf(query.conversationId),
});

/**
 * Throws a 400 before a run is started. An attachment can stand in for the message: no message and
 * one attachment passes, no message and an empty list does not.
 */
function requireContent({ workflowId, canvasContext, message, attachments }: Fields) {
  const hasContent = textOf(message) || listOf(attachments).length;
  if (textOf(workflowId) && asObject(canvasContext) && hasContent) return;
  const error = 'workflowId, canvasContext, and a message or attachment are required';
  throw new Failure(error, { statusCode: 400 });
}
