/*
 * Takes one image or video order from its request body to the HTTP answer. An order passes the
 * busy check, the refusals and the claim of its job id, then waits its turn if its clips are
 * large, and only then goes to a provider. The steps share one mutable run, which collects the
 * key, the signals and the tracking state. Errors thrown while serving become answers through
 * answerFailure, and the finally block removes the markers that the busy check relies on.
 */
import { Failure } from '../../../shared/failure.ts';
import { ALREADY_RUNNING } from '../../../shared/generation-answers.ts';
import { inputTypesOf } from '../../../shared/input-types.ts';
import { generationCancelled } from '../../../shared/services/follow-task.ts';
import { NEVER_REACHED } from '../../../shared/services/paid-request.ts';
import { orderIdOf } from '../../../shared/variation-jobs.ts';
import { withinTime } from '../../../shared/within-time.ts';
import { writeBeforeOrder } from '../../db/write-before-order.ts';
import { refuseModel } from '../providers/model-provider.ts';
import type { AcceptedTask } from '../providers/provider.ts';
import type { ImageAdapterRequest, VideoAdapterRequest } from '../providers/provider-adapter.ts';
import { videoNodeKey } from './active-generations.ts';
import { reuseExplicitGenerationJob } from './job-claim.ts';
import { isUnfinishedJob } from './job-status.ts';
import { awaitTurnOfLargeClips } from './large-clips.ts';
import { type GenerationKind, type NodeRun, type SentRequest, startRun } from './node-run.ts';
import type { GenerationParts, HandlerAnswer, HandlerRequest, HandlerResponse } from './parts.ts';
import { answerFailure } from './run-failure.ts';
import { saveRunResults } from './run-results.ts';
import { setTrackedStatus, startTracking, stopTracking } from './tracked-run.ts';

const describeBusy = (type: 'image' | 'video') =>
  `${type === 'video' ? 'A video' : 'An image'} generation is ${ALREADY_RUNNING}. Wait for it to finish before starting another run.`;

/**
 * Whether another application on this library has ordered the same for the node, as when somebody presses
 * the button in the desktop application and in a browser at once.
 */
function isMadeElsewhere(
  { jobs, active }: GenerationParts,
  { nodeId, identity: { workflowId, generationJobId, prompt, model } }: NodeRun,
) {
  // Without all three ids there is nothing to compare, so such an order doesn't count as made
  // elsewhere.
  if (!workflowId || !nodeId || !generationJobId) return false;
  // Comparing order ids rather than job ids keeps the variations of one order from blocking each
  // other: "job:variation:1" and "job:variation:2" both belong to "job".
  return jobs
    .listGenerationJobsForNode(workflowId, nodeId)
    .some(
      (job) =>
        isUnfinishedJob(job) &&
        active.isElsewhere(job) &&
        job.prompt === prompt &&
        job.model === model &&
        orderIdOf(job.jobId) !== orderIdOf(generationJobId),
    );
}

/**
 * Handles a generation request: reserves the job, sends one request to one provider and saves the
 * results. If that breaks off after the provider has accepted the task, recovery finishes it.
 */
export function createGenerationHandler<
  Sent extends SentRequest,
  Request extends ImageAdapterRequest | VideoAdapterRequest,
>(parts: GenerationParts, kind: GenerationKind<Sent, Request>) {
  const { activeVideoGenerationNodeIds } = parts.active;
  const busy = { error: describeBusy(kind.type), status: 'pending' };
  type Run = NodeRun<Sent>;

  async function serve(run: Run): Promise<HandlerAnswer> {
    // The kind's own check runs only if the common one found no reason to refuse.
    const refusal = refuseModel(kind.type, run.model, parts.providers) ?? kind.refuse?.(run);
    if (refusal) return { statusCode: 400, payload: { error: refusal } };
    // The first question opens the database, which writes.
    if (writeBeforeOrder(() => isMadeElsewhere(parts, run))) {
      return { statusCode: 409, payload: busy };
    }
    // Tracking starts only after this claim, so a repeated order that gets its earlier result or
    // progress from here doesn't start a second tracked run.
    const known = await reuseExplicitGenerationJob(parts, run);
    if (known) return known;
    startTracking(parts, run);
    // Resolves to the function that lets the next large order begin. It may be called twice, on
    // acceptance and at the end, since the second call changes nothing.
    const letNextBegin = await awaitTurnOfLargeClips(run.sent, {
      cancelSignal: run.signals?.cancelSignal,
      onStatus: (event) => setTrackedStatus(parts, run, event),
    });
    return generate(run, letNextBegin)
      .catch((error) => {
        // Both conditions must hold. An aborted order that fails with another code keeps its own
        // error, because the provider may already have the request.
        const isUploadCancelled =
          run.signals?.cancelSignal?.aborted && error.code === NEVER_REACHED.code;
        throw isUploadCancelled ? generationCancelled() : error;
      })
      .finally(letNextBegin);
  }

  async function generate(run: Run, onAccepted: () => void): Promise<HandlerAnswer> {
    const { identity, sent, modelId, settings } = run;
    const { provider, branch } = findBranch(run);
    const apiKey = await provider.credential(settings);
    run.apiKey = apiKey;
    // Comes before the submitted mark on purpose: an input that can't be read throws here, while
    // the job still counts as unsubmitted and its id can be claimed again.
    const prepared = await kind.prepare(run);
    // Marked as submitted before sending: the request may cost money from here on, so this job must
    // never be submitted again.
    const label = `Waiting on ${identity.provider}`;
    setTrackedStatus(parts, run, { phase: 'running', label, metadata: { submitted: true } });
    const result = await branch.generate({
      modelId,
      apiKey,
      prompt: sent.prompt,
      jobId: identity.generationJobId,
      ...prepared,
      onStatus({ isOrdered: submitted, hasClips, ...event }) {
        // Once the provider has the clips or has named a task, the next large order may start.
        // Without this it would wait until the whole generation ends.
        if (hasClips || event.providerTaskId) onAccepted();
        setTrackedStatus(parts, run, { ...event, metadata: { submitted } });
      },
      ...run.signals,
    } as Request);
    // A result without media is only an accepted task, so the job stays unfinished and the caller
    // gets a 202.
    if (!('media' in result)) return { statusCode: 202, payload: leaveToRecovery(run, result) };
    const description = { ...kind.describe?.(run), inputTypes: inputTypesOf(run.sent) };
    const payload = await saveRunResults(parts, run, { provider, result, description });
    return { statusCode: 200, payload };
  }

  // The first match in the order of the providers wins. The search uses the lower-case id, while
  // the error names the model as it was sent.
  function findBranch({ modelId, model }: Run) {
    for (const provider of parts.providers) {
      const branch = kind.branchesOf(provider).find((one) => one?.serves(modelId));
      if (branch) return { provider, branch };
    }
    throw new Failure(`Unsupported ${kind.type} model: ${model}`, { statusCode: 400 });
  }

  // The task's status is left out of the tracked event and goes only into the answer.
  function leaveToRecovery(run: Run, { status, ...task }: AcceptedTask) {
    setTrackedStatus(parts, run, task);
    return { ...task, status };
  }

  return async function generationHandler(
    { body, query, settings }: HandlerRequest,
    response: HandlerResponse,
  ) {
    // Runs before any marker is set, so a body that fails the check rejects with nothing to clean
    // up.
    const run = await startRun(kind, body, settings);
    const busyNode =
      kind.type === 'video' && run.nodeId
        ? videoNodeKey(run.nodeId, run.identity.workflowId)
        : undefined;
    const isBusy = busyNode
      ? activeVideoGenerationNodeIds.has(busyNode)
      : kind.type === 'image' && !parts.active.beginImage(run.sent);
    // Returns before the try block, since its finally would otherwise clear markers that belong to
    // the run already under way.
    if (isBusy) {
      return response.status(409).json(busy);
    }
    // No await lies between the check above and this line, so two requests for one node can't both
    // get through.
    if (busyNode) activeVideoGenerationNodeIds.set(busyNode, run);
    try {
      const answer = serve(run).catch((error) => answerFailure(parts, run, error));
      // A missing or unreadable limit becomes NaN, which fails the comparison, so the request
      // waits to the end. With 5000, a longer run is answered after five seconds with 202 and
      // "pending".
      const limitMs = Number(query?.answerWithinMs);
      const inTime = limitMs > 0 ? await withinTime(limitMs, answer) : await answer;
      const { statusCode, payload } = inTime ?? { statusCode: 202, payload: { status: 'pending' } };
      response.status(statusCode).json(payload);
      // Who doesn't wait that long asks for the status, which needs the run until its end.
      await answer;
    } finally {
      // Deletes the entry only while it still holds this run, so that a later run under the same
      // key keeps its own.
      if (busyNode && activeVideoGenerationNodeIds.get(busyNode) === run) {
        activeVideoGenerationNodeIds.delete(busyNode);
      }
      parts.active.forgetImage(run.identity.generationJobId ?? '');
      stopTracking(parts, run);
    }
  };
}
