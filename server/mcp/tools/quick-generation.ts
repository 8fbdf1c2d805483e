/*
 * Takes a quick generation from the request to files in the agent's folder. accept checks and
 * saves the job, starts submit without waiting for it and answers at once; submit sends the order,
 * and finish saves the outcome and copies the results. A status request returns the saved job
 * while it is being submitted or once it is settled, and otherwise carries on from the saved
 * state, without starting a generation. Reading and changing a job happens inside inTurn, so that
 * a status request and a submission don't overwrite each other.
 */
import { hash } from 'node:crypto';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { sentenceOf } from '../../../shared/failure-text.ts';
import { canonicalJson } from '../../../shared/fields.ts';
import type { GenerationFailure } from '../../../shared/generation-answers.ts';
import { tellGenerationError } from '../../../shared/generation-error.ts';
import { describeMissingResults } from '../../../shared/missing-results.ts';
import type { AppLocals } from '../../app-locals.ts';
import { getProviderId } from '../../services/providers/model-provider.ts';
import {
  type GenerateMediaInput,
  generateMediaInput,
  getGenerationInput,
  listModelsInput,
} from '../tool-inputs.ts';
import { exportGeneratedMedia } from './export-media.ts';
import { listGenerationModels, resolveValidatedModel } from './generation-models.ts';
import { readGenerationReferences } from './generation-references.ts';
import { ACCOUNT_CHANGED, mcpOwner } from './owner.ts';
import type { createQuickDispatch, QuickOutcome } from './quick-dispatch.ts';
import {
  createQuickJobs,
  describeJob,
  type PublicJob,
  type QuickGenerationJob,
} from './quick-jobs.ts';
import { checkParameters, type QuickParameters } from './quick-parameters.ts';
import { inspectWorkingDirectory } from './working-directory.ts';

const MOST_IN_FLIGHT = 8;
const LOST =
  'No recoverable provider job was found. This request will not be submitted again automatically; check the provider before starting a new request.';

interface QuickGenerationParts {
  configDir: string;
  appLocals: Pick<AppLocals, 'LIBRARY_DIR'>;
  dispatch: ReturnType<typeof createQuickDispatch>;
}

/**
 * Generations that an agent starts without a canvas, with results in its own folder. An accepted
 * request may cost money, so it is saved before it is sent, and never sent again.
 */
export function createQuickGenerationJobs({
  configDir,
  appLocals,
  dispatch: { dispatch, follow },
}: QuickGenerationParts) {
  // Ids of the jobs that submit is still working on. It lives in memory only, so after a restart a
  // job saved as 'queued' is followed up instead of being reported as queued forever.
  const inFlight = new Set<string>();
  const { inTurn, read, write, hasRequest } = createQuickJobs(configDir);

  // Saves the state that follows from an outcome, and must be called inside inTurn. The old error
  // is taken off first, so that a job which recovers doesn't keep the message of an earlier
  // attempt.
  async function finish(
    { error: _, ...job }: QuickGenerationJob,
    outcome: QuickOutcome,
  ): Promise<PublicJob> {
    switch (outcome.status) {
      case 'succeeded': {
        const done = { ...job, resultUrls: outcome.resultUrls };
        // Saved before the copying, so that a failed copy doesn't look like a failed generation.
        write({ ...done, status: 'save_pending' });
        try {
          const files = await exportGeneratedMedia(done, appLocals.LIBRARY_DIR);
          const { resultUrls, missingResults = '' } = outcome;
          const reason = missingResults && sentenceOf(missingResults);
          // Without a number in the settings one result is expected. A job can be 'succeeded' and
          // still carry an error, which then tells about results that are missing.
          const error = describeMissingResults(resultUrls.length, job.ordered ?? 1, reason);
          return write({ ...done, status: 'succeeded', files, ...(error && { error }) });
        } catch (error) {
          // resultUrls stays in the job, which is what lets readStatus try the copying again.
          return write({ ...done, status: 'save_failed', error: describeError(error) });
        }
      }
      case 'failed':
        return write({
          ...job,
          status: 'failed',
          ...(outcome.error && {
            error: describeError(outcome.error, job.modelId, outcome.failure),
          }),
        });
      case 'not_found':
        // 'interrupted' isn't final: the next status request asks for the job once more.
        return write({ ...job, status: 'interrupted', error: LOST });
      case 'running':
        return write({ ...job, status: 'running' });
    }
  }

  async function accept(input: GenerateMediaInput, accountId?: string, signal?: AbortSignal) {
    const owner = mcpOwner(accountId, input.clientId);
    // The same owner and requestId give the same job id, so a repeated request finds the first
    // job. Another account or clientId gives a different id.
    const jobId = `quick-${hash('sha256', canonicalJson([owner, input.requestId]))}`;
    // The turn lasts through the whole preparation. Otherwise two equal requests at the same time
    // could both find no job and both start a generation.
    return inTurn(jobId, async () => {
      const requestHash = hash('sha256', canonicalJson(input));
      const known = read(jobId);
      if (known) {
        if (known.owner === owner && known.requestHash === requestHash) return describeJob(known);
        throw new Failure(
          'requestId was already used with different inputs. Reuse the original inputs to recover that job.',
        );
      }
      // Agents repeat a request after any trouble, also when the person has signed out meanwhile.
      if (await hasRequest(requestHash)) throw new Failure(ACCOUNT_CHANGED);
      // Refuses early, before any media file is read.
      requireRoom();
      const { job, parameters } = await prepare(input, { jobId, owner, requestHash });
      // The last point at which a cancelled request stops. submit isn't given the signal.
      signal?.throwIfAborted();
      // Check again, since other requests may have been accepted during the preparation.
      requireRoom();
      // Nothing is awaited between the check of the room and this line, so two requests can't
      // share the last place: with seven in flight, the first makes it eight and the second is
      // refused.
      inFlight.add(jobId);
      try {
        write(job);
      } catch (error) {
        // Without a saved job nothing is sent, so the place is given back.
        inFlight.delete(jobId);
        throw error;
      }
      // Not awaited, so the agent gets the job as 'queued'. submit handles its own errors, and no
      // rejection is left without a handler.
      void submit(job, parameters);
      return describeJob(job);
    });
  }

  /** Sends the generation. It continues when the client disconnects, as it is already paid for. */
  async function submit(job: QuickGenerationJob, parameters: QuickParameters) {
    const { jobId } = job;
    try {
      // An exception doesn't tell whether the provider received the order. The job therefore
      // becomes 'interrupted' and not 'failed', and a later status request can still find its
      // result. Sending happens outside the turn, so status requests are answered meanwhile.
      const outcome = await dispatch(parameters).catch((error) => {
        console.error('[MCP] a quick generation was interrupted:', messageOf(error));
        return { status: 'interrupted', error: describeError(error) } as const;
      });
      await inTurn(jobId, async () =>
        outcome.status === 'interrupted' ? write({ ...job, ...outcome }) : finish(job, outcome),
      );
    } catch (error) {
      // The agent's next status request continues from the last saved state.
      console.error('[MCP] a quick generation could not be noted:', messageOf(error));
    } finally {
      // Comes after the outcome was saved. If the id were removed earlier, a status request could
      // start following the job while its submission is still being noted.
      inFlight.delete(jobId);
    }
  }

  // Limits submissions, not jobs: one that was saved as 'running' no longer takes a place.
  function requireRoom() {
    if (inFlight.size < MOST_IN_FLIGHT) return;
    throw new Failure(
      'Eight quick generations are being submitted. Wait for a result before starting another.',
    );
  }

  const readStatus = (jobId: string, owner: string) =>
    inTurn(jobId, async () => {
      const job = read(jobId);
      // A job of another owner gives the same error as an unknown id, so the answer doesn't reveal
      // that it exists.
      if (job?.owner !== owner) {
        throw new Failure('Generation not found for this account and clientId.');
      }
      // The other states are worked on again, among them 'save_pending', 'save_failed' and
      // 'interrupted'.
      const isSettled = job.status === 'succeeded' || job.status === 'failed';
      if (isSettled || inFlight.has(jobId)) return describeJob(job);
      const { resultUrls } = job;
      // Known result URLs mean that the generation is done and only the copying is left, so the
      // provider isn't asked and no key is needed.
      return finish(job, resultUrls ? { status: 'succeeded', resultUrls } : await follow(job));
    });

  return {
    async execute(toolName: string, input: unknown, accountId?: string, signal?: AbortSignal) {
      if (toolName === 'listGenerationModels') {
        return { ok: true, ...listGenerationModels(listModelsInput.parse(input)) };
      }
      if (toolName === 'generateMedia') {
        return accept(generateMediaInput.parse(input), accountId, signal);
      }
      // Any other name ends up here. createMcpTools passes on only the names in QUICK_TOOLS, which
      // leaves getGeneration.
      const { jobId, clientId } = getGenerationInput.parse(input);
      return readStatus(jobId, mcpOwner(accountId, clientId));
    },
  };
}

type Identity = Pick<QuickGenerationJob, 'jobId' | 'owner' | 'requestHash'>;

/** Reads and checks everything that a request names, and describes the job and its order. */
async function prepare(input: GenerateMediaInput, identity: Identity) {
  const { jobId, owner } = identity;
  const { type, modelId, prompt, settings, outputName } = input;
  const pinned = await inspectWorkingDirectory(input.workingDirectory);
  const media = await readGenerationReferences(input, pinned);
  // The mode selected now is saved with the job, so later status requests use the same credential.
  // The keys are left out here and so can't end up in the job's file.
  const { model, credentialMode } = resolveValidatedModel({ modelId, type });
  const common = {
    type,
    modelId,
    jobId,
    nodeId: jobId,
    workflowId: `mcp-quick-${owner}`,
    credentialMode,
  };
  // The prompt and the data URLs go only into the parameters, which stay in memory. The saved job
  // therefore can't be sent again from its file.
  const parameters: QuickParameters = {
    ...common,
    prompt,
    ...media,
    ...(settings && { settings }),
  };
  // Runs before anything is saved, so an invalid order leaves no job behind and its requestId can
  // be used again with corrected inputs.
  checkParameters(parameters, model);
  const job: QuickGenerationJob = {
    ...common,
    ...identity,
    ...pinned,
    ...(outputName && { outputName }),
    ...(settings?.variations && { ordered: settings.variations }),
    status: 'queued',
    createdAt: new Date().toISOString(),
  };
  return { job, parameters };
}

/**
 * The fields of `failure` come first, so they can't replace the message, provider or model that is
 * set here.
 */
const describeError = (error: unknown, modelId?: string, failure?: GenerationFailure) =>
  tellGenerationError({
    ...failure,
    message: sentenceOf(error, 'Generation could not finish. Check Morlavex for details.'),
    providerId: getProviderId(modelId),
    modelId,
  });
