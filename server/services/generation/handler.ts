import { Failure } from '../../../shared/failure.ts';
import type { GenerationJobs } from '../../db/generation-jobs.ts';
import type { GenerationReport, GenerationTracker } from '../generationTracker.ts';
import type {
  Branch,
  BranchRequest,
  GeneratedResult,
  GenerationProvider,
  GenerationSettings,
} from '../providers/provider.ts';
import { type ActiveGenerations, videoNodeKey } from './active-generations.ts';
import { createKeyRemover, describeForLog, getUserFacingGenerationError } from './failures.ts';
import { fetchResults } from './fetch-results.ts';
import { reuseExplicitGenerationJob } from './job-claim.ts';
import {
  getProviderId,
  getProviderLabel,
  normalizeModelId,
  refuseModel,
} from './model-provider.ts';
import { createProviderGenerationMetadata } from './provider-generation.ts';
import type { GenerationRecovery } from './recovery.ts';
import { saveResults } from './result-files.ts';

/** All that a handler reads of a request, so that it serves callers inside the backend as well. */
export interface GenerationRequest {
  body?: unknown;
  params?: Record<string, unknown>;
  query?: Record<string, unknown>;
  settings: GenerationSettings;
}

export interface GenerationResponse {
  status(code: number): GenerationResponse;
  json(value: unknown): unknown;
}

export interface GenerationAnswer {
  statusCode: number;
  payload: unknown;
}

export interface GenerationParts {
  jobs: GenerationJobs;
  tracker: GenerationTracker;
  active: ActiveGenerations;
  providers: readonly GenerationProvider[];
  recovery: GenerationRecovery;
}

/** Where images and videos differ. */
export interface GenerationKind<Request extends BranchRequest> {
  type: 'image' | 'video';
  defaultModel: string;
  branchesOf(provider: GenerationProvider): (Branch<Request> | undefined)[];
  /** Further reasons to answer 400 before anything is reserved. */
  refuse?(run: GenerationRun): string | undefined;
  /**
   * Reads and checks what the branch takes beyond `BranchRequest`. A ratio or resolution given here
   * goes before the one of the body.
   */
  prepare(
    run: GenerationRun,
  ): Promise<Omit<Request, keyof BranchRequest> & { aspectRatio?: string; resolution?: string }>;
  /** What the sidecar keeps beside prompt, model and task. */
  describe?(run: GenerationRun): Record<string, unknown>;
}

/** One request on its way. */
export interface GenerationRun {
  body: Record<string, unknown>;
  settings: GenerationSettings;
  /** Trimmed and in lower case; empty when the request names none. */
  modelId: string;
  /** As sent, else the default. */
  model: string;
  providerId: string;
  nodeId: string;
  /** Names the run in every report to the tracker. */
  identity: GenerationReport & { provider: string; prompt: string };
  /** The provider's task, as far as its reports have told. */
  task: Pick<GenerationReport, 'providerTaskId' | 'providerTaskKind' | 'providerGeneration'>;
  isTracked: boolean;
  apiKey?: string;
}

/**
 * Serves one generation from its request to its answer: reserves the job, asks one provider once,
 * saves the results. What breaks off while the provider has the task is left to recovery.
 */
export function createGenerationHandler<Request extends BranchRequest>(
  parts: GenerationParts,
  kind: GenerationKind<Request>,
) {
  const { jobs, tracker, providers, recovery } = parts;
  const { activeImageGenerationJobIds, activeVideoGenerationNodeIds } = parts.active;
  const { type } = kind;
  const isVideo = type === 'video';
  const typeName = isVideo ? 'Video' : 'Image';

  async function serve(run: GenerationRun): Promise<GenerationAnswer> {
    const refusal = refuseModel(type, run.model, providers) ?? kind.refuse?.(run);
    if (refusal) return { statusCode: 400, payload: { error: refusal } };
    const known = await reuseExplicitGenerationJob(parts, run);
    if (known) return known;
    startTracking(run);
    return { statusCode: 200, payload: await generate(run) };
  }

  function startTracking(run: GenerationRun) {
    const { nodeId, identity, settings, body } = run;
    identity.metadata = {
      ...(!isVideo && { requestedVariations: variationsOf(body) }),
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
    if (!isVideo && entry.generationJobId) activeImageGenerationJobIds.add(entry.generationJobId);
  }

  function report(run: GenerationRun, event: GenerationReport) {
    if (!run.isTracked) return;
    const { providerTaskId, providerTaskKind, providerGeneration } = event;
    run.task = {
      providerTaskId: providerTaskId ?? run.task.providerTaskId,
      providerTaskKind: providerTaskKind ?? run.task.providerTaskKind,
      providerGeneration: providerGeneration ?? run.task.providerGeneration,
    };
    tracker.updateGeneration(run.nodeId, { ...run.identity, ...event });
  }

  async function generate(run: GenerationRun) {
    const { identity, body, modelId, settings } = run;
    const { provider, branch } = findBranch(run);
    const apiKey = await provider.credential(settings);
    run.apiKey = apiKey;
    const prepared = await kind.prepare(run);
    // It may cost money from here on, so this job is never submitted again.
    identity.metadata = { ...identity.metadata, submitted: true };
    report(run, { phase: 'running', label: `Waiting on ${identity.provider}` });
    const result = await branch.generate({
      prompt: identity.prompt,
      aspectRatio: textOf(body.aspectRatio),
      resolution: textOf(body.resolution),
      ...prepared,
      ...{ modelId, apiKey, onStatus: (event) => report(run, event) },
    } as BranchRequest as Request);
    return keep(run, provider, result);
  }

  function findBranch({ modelId, model }: GenerationRun) {
    for (const provider of providers) {
      const branch = kind.branchesOf(provider).find((one) => one?.serves(modelId));
      if (branch) return { provider, branch };
    }
    throw new Failure(`Unsupported ${type} model: ${model}`, { statusCode: 400 });
  }

  async function keep(
    run: GenerationRun,
    { id, label }: GenerationProvider,
    result: GeneratedResult,
  ) {
    const { identity, nodeId, settings, model, modelId, providerId } = run;
    const { media, providerTaskId, providerTaskKind, providerCost, providerDetails } = result;
    const asList = Array.isArray(media);
    const results = asList ? media : [media];
    if (results.length === 0) throw new Failure(`${label} completed without an ${type} result.`);
    const folder = isVideo ? settings.VIDEOS_DIR : settings.IMAGES_DIR;
    const files = await fetchResults(type, folder, results, label, (position) =>
      isVideo
        ? `Failed to download video from ${label}`
        : `Failed to download image ${position} from ${label}`,
    );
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
            ...{ providerId, modelId: modelId || model, ...task, statefulEditable: false },
          })
        : undefined);
    const ownDetails = providerDetails && { [id]: providerDetails };
    const urls = saveResults(
      type,
      folder,
      files,
      { nodeId, jobId: identity.generationJobId, asList },
      {
        ...{ prompt: identity.prompt, model, ...kind.describe?.(run) },
        ...{ ...task, ...ownDetails, providerGeneration },
      },
    );
    const details = { ...task, providerGeneration };
    if (run.isTracked) {
      tracker.completeGeneration(nodeId, {
        ...{ ...identity, ...details, resultUrl: urls[0], resultUrls: urls },
        label: 'Generation complete',
        detail: `${typeName} saved to library`,
        metadata: { ...identity.metadata, ...ownDetails },
      });
    }
    return { resultUrl: urls[0], ...(asList && { resultUrls: urls }), ...details, providerCost };
  }

  function fail(run: GenerationRun, error: unknown): GenerationAnswer {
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
        ...{ ...identity, ...run.task },
        label: 'Task failed',
        detail: message,
        errorMessage: message,
        ...{ code: given.code, statusCode: given.statusCode },
      });
    }
    const status = given.statusCode;
    return {
      statusCode: Number.isInteger(status) && status! >= 400 && status! < 600 ? status! : 500,
      payload: keys.fromValue({
        error: message,
        code: typeof given.code === 'string' ? given.code : undefined,
        ...{ providerError, debugAssets, requestSummary },
      }),
    };
  }

  return async function generationHandler(
    request: GenerationRequest,
    response: GenerationResponse,
  ) {
    const run = readRun(kind, request);
    const busyNode =
      isVideo && run.nodeId ? videoNodeKey(run.nodeId, run.identity.workflowId) : undefined;
    if (busyNode && activeVideoGenerationNodeIds.has(busyNode)) {
      return response.status(409).json({
        error:
          'A video generation is already running for this node. Wait for it to finish before starting another run.',
        status: 'pending',
      });
    }
    if (busyNode) activeVideoGenerationNodeIds.add(busyNode);
    try {
      const { statusCode, payload } = await serve(run).catch((error) => fail(run, error));
      return response.status(statusCode).json(payload);
    } finally {
      if (busyNode) activeVideoGenerationNodeIds.delete(busyNode);
      if (run.isTracked) activeImageGenerationJobIds.delete(run.identity.generationJobId ?? '');
    }
  };
}

export const textOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/** How many pictures the body asks for. */
export const variationsOf = ({ variations }: GenerationRun['body']) => {
  const count = Number(variations);
  return count === 2 || count === 4 ? count : 1;
};

function readRun(
  { type, defaultModel }: Pick<GenerationKind<never>, 'type' | 'defaultModel'>,
  { body: sent, settings }: GenerationRequest,
): GenerationRun {
  const body = (sent && typeof sent === 'object' ? sent : {}) as GenerationRun['body'];
  const sentModel = body[`${type}Model`];
  const model = String(sentModel || defaultModel);
  const providerId = getProviderId(model);
  return {
    ...{ body, settings, model, providerId, modelId: normalizeModelId(sentModel) },
    nodeId: textOf(body.nodeId) ?? '',
    identity: {
      ...{ type, providerId, model, provider: getProviderLabel(model) },
      prompt: textOf(body.prompt) ?? '',
      workflowId: textOf(body.workflowId),
      runId: textOf(body.runId),
      generationJobId: textOf(body.jobId),
    },
    task: {},
    isTracked: false,
  };
}
