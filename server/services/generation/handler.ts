import { Failure, messageOf } from '../../../shared/failure.ts';
import type { GenerationReport } from '../generationTracker.ts';
import {
  createKeyRemover,
  describeForLog,
  getUserFacingGenerationError,
} from '../providers/failures.ts';
import { refuseModel } from '../providers/model-provider.ts';
import type { AcceptedTask, GeneratedResult, GenerationProvider } from '../providers/provider.ts';
import type { ImageAdapterRequest, VideoAdapterRequest } from '../providers/provider-adapter.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import { videoNodeKey } from './active-generations.ts';
import { reuseExplicitGenerationJob } from './job-claim.ts';
import type { GenerationParts, HandlerAnswer, HandlerRequest, HandlerResponse } from './parts.ts';
import { collectResults, describeMissing } from './result-files.ts';
import { type GenerationKind, type GenerationRun, type SentRequest, startRun } from './run.ts';
import { noteSavedResults } from './saved-results.ts';

/**
 * Handles a generation request: reserves the job, sends one request to one provider and saves the
 * results. If that breaks off after the provider has accepted the task, recovery finishes it.
 */
export function createGenerationHandler<
  Sent extends SentRequest,
  Request extends ImageAdapterRequest | VideoAdapterRequest,
>(parts: GenerationParts, kind: GenerationKind<Sent, Request>) {
  const { jobs, tracker, providers, recovery } = parts;
  const { activeImageGenerationJobIds, activeVideoGenerationNodeIds } = parts.active;
  const { type } = kind;
  const isVideo = type === 'video';
  const typeName = isVideo ? 'Video' : 'Image';
  type Run = GenerationRun<Sent>;

  async function serve(run: Run): Promise<HandlerAnswer> {
    const refusal = refuseModel(type, run.model, providers) ?? kind.refuse?.(run);
    if (refusal) return { statusCode: 400, payload: { error: refusal } };
    const known = await reuseExplicitGenerationJob(parts, run);
    if (known) return known;
    startTracking(run);
    return generate(run);
  }

  function startTracking(run: Run) {
    const { nodeId, identity, settings, sent } = run;
    identity.metadata = {
      process: parts.active.process,
      ...('variations' in sent && { requestedVariations: sent.variations }),
      ...(settings.BYOK_API_KEY_ONLY && { credentialMode: 'api-key' }),
      ...(settings.XAI_OAUTH_ONLY && { credentialMode: 'oauth' }),
    };
    const entry = tracker.startGeneration(nodeId, {
      ...identity,
      label: `Preparing ${identity.provider}`,
      detail: 'Sending request to backend',
    });
    if (!entry) return;
    run.isTracked = true;
    identity.generationJobId = entry.generationJobId;
    // Registered before the inputs are read, so that the user can already cancel.
    if (entry.generationJobId) run.signals = parts.active.signalsFor(entry.generationJobId);
    if (!isVideo && entry.generationJobId) activeImageGenerationJobIds.add(entry.generationJobId);
  }

  function report(run: Run, event: GenerationReport) {
    if (!run.isTracked) return;
    const { providerTaskId, providerTaskKind, providerGeneration } = event;
    run.task = {
      providerTaskId: providerTaskId ?? run.task.providerTaskId,
      providerTaskKind: providerTaskKind ?? run.task.providerTaskKind,
      providerGeneration: providerGeneration ?? run.task.providerGeneration,
    };
    tracker.updateGeneration(run.nodeId, { ...run.identity, ...event });
  }

  async function generate(run: Run): Promise<HandlerAnswer> {
    const { identity, sent, modelId, settings } = run;
    const { provider, branch } = findBranch(run);
    const apiKey = await provider.credential(settings);
    run.apiKey = apiKey;
    const prepared = await kind.prepare(run);
    // Marked as submitted before sending: the request may cost money from here on, so this job must
    // never be submitted again.
    identity.metadata = { ...identity.metadata, submitted: true };
    report(run, { phase: 'running', label: `Waiting on ${identity.provider}` });
    const result = await branch.generate({
      modelId,
      apiKey,
      prompt: sent.prompt,
      jobId: identity.generationJobId,
      ...prepared,
      onStatus: (event) => report(run, event),
      ...run.signals,
    } as Request);
    return 'media' in result
      ? { statusCode: 200, payload: await keep(run, provider, result) }
      : { statusCode: 202, payload: leaveToRecovery(run, result) };
  }

  function findBranch({ modelId, model }: Run) {
    for (const provider of providers) {
      const branch = kind.branchesOf(provider).find((one) => one?.serves(modelId));
      if (branch) return { provider, branch };
    }
    throw new Failure(`Unsupported ${type} model: ${model}`, { statusCode: 400 });
  }

  function leaveToRecovery(run: Run, { status, ...task }: AcceptedTask) {
    report(run, task);
    return { ...task, status };
  }

  async function keep(run: Run, { id, label }: GenerationProvider, result: GeneratedResult) {
    const { identity, nodeId, settings, model, modelId, providerId } = run;
    const { media, providerTaskId, providerTaskKind, providerCost, providerDetails } = result;
    const asList = Array.isArray(media);
    const results = asList ? media : [media];
    if (results.length === 0) throw new Failure(`${label} completed without an ${type} result.`);
    const task = { providerTaskId, providerTaskKind };
    report(run, {
      phase: 'saving',
      label: 'Saving result',
      detail: `Writing ${type} to library`,
      ...task,
    });

    const providerGeneration =
      result.providerGeneration ??
      (isVideo
        ? createProviderGenerationMetadata({
            providerId,
            modelId: modelId || model,
            ...task,
            statefulEditable: false,
          })
        : undefined);
    const ownDetails = providerDetails && { [id]: providerDetails };
    const canComeAgain = recovery.canFetchResultsAgain(identity.generationJobId);
    const collected = await collectResults({
      type,
      media: results,
      asList,
      label,
      folder: isVideo ? settings.VIDEOS_DIR : settings.IMAGES_DIR,
      names: { nodeId, jobId: identity.generationJobId },
      description: {
        prompt: identity.prompt,
        model,
        ...kind.describe?.(run),
        ...task,
        ...ownDetails,
        providerGeneration,
      },
      ...(!canComeAgain && {
        onHold: (reason) =>
          report(run, {
            phase: 'saving',
            label: 'Waiting for the disk',
            detail: messageOf(reason),
          }),
      }),
    });
    const { urls } = collected;
    const loss = describeMissing({ type, label }, collected);
    const missingResults = loss?.notice;
    // Recovery fetches the missing results that may still be available, and leaves the saved ones
    // as they are.
    if (loss && (urls.length === 0 || (loss.mayComeLater && canComeAgain))) {
      const saved = noteSavedResults(identity.metadata, urls, missingResults);
      report(run, { providerGeneration, metadata: saved });
      throw loss.failure;
    }
    const details = { ...task, providerGeneration };
    if (run.isTracked) {
      tracker.completeGeneration(nodeId, {
        ...identity,
        ...details,
        resultUrl: urls[0],
        resultUrls: urls,
        label: 'Generation complete',
        detail: missingResults ?? `${typeName} saved to library`,
        metadata: { ...identity.metadata, ...ownDetails, missingResults },
      });
    }
    return {
      resultUrl: urls[0],
      ...(asList && { resultUrls: urls }),
      ...details,
      providerCost,
      missingResults,
    };
  }

  function fail(run: Run, error: unknown): HandlerAnswer {
    const { identity, nodeId, settings, apiKey } = run;
    const keys = createKeyRemover(settings, apiKey);
    console.error(`Server ${typeName} Gen Error:`, keys.fromText(describeForLog(error)));
    const given = (error && typeof error === 'object' ? error : {}) as Partial<Failure>;
    const { providerError, debugAssets, requestSummary } = given;
    const logDetail = (name: string, value: unknown) =>
      value &&
      console.error(`[${typeName} Gen] ${name}:`, JSON.stringify(keys.fromValue(value), null, 2));
    logDetail('Provider error payload', providerError);
    logDetail('Normalized debug assets', debugAssets);
    const message = keys.fromText(
      getUserFacingGenerationError(error, `${typeName} generation failed`),
    );
    const job = identity.generationJobId && jobs.getGenerationJob(identity.generationJobId);
    const entry = job && recovery.keepProviderTaskRecovering(error, job);
    if (entry) return { statusCode: 202, payload: { ...entry, status: 'pending' } };

    if (run.isTracked) {
      tracker.failGeneration(nodeId, {
        ...identity,
        ...run.task,
        label: 'Task failed',
        detail: message,
        errorMessage: message,
        code: given.code,
        statusCode: given.statusCode,
      });
    }
    const status = given.statusCode ?? (given.httpStatus as number | undefined);
    return {
      statusCode: Number.isInteger(status) && status! >= 400 && status! < 600 ? status! : 500,
      payload: keys.fromValue({
        error: message,
        code: typeof given.code === 'string' ? given.code : undefined,
        providerError,
        debugAssets,
        requestSummary,
      }),
    };
  }

  return async function generationHandler(
    { body, settings }: HandlerRequest,
    response: HandlerResponse,
  ) {
    const run = await startRun(kind, body, settings);
    const busyNode =
      isVideo && run.nodeId ? videoNodeKey(run.nodeId, run.identity.workflowId) : undefined;
    if (busyNode && activeVideoGenerationNodeIds.has(busyNode)) {
      return response.status(409).json({
        error:
          'A video generation is already running for this node. Wait for it to finish before starting another run.',
        status: 'pending',
      });
    }
    if (busyNode) activeVideoGenerationNodeIds.set(busyNode, run);
    try {
      const { statusCode, payload } = await serve(run).catch((error) => fail(run, error));
      return response.status(statusCode).json(payload);
    } finally {
      if (busyNode && activeVideoGenerationNodeIds.get(busyNode) === run) {
        activeVideoGenerationNodeIds.delete(busyNode);
      }
      const jobId = run.isTracked && run.identity.generationJobId;
      if (jobId) {
        activeImageGenerationJobIds.delete(jobId);
        parts.active.forget(jobId);
      }
    }
  };
}
