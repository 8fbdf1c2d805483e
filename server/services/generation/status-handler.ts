/*
 * Answers status requests for one node or many. A request with a job id gets the status of that
 * order, others that of the node's latest generation. Both paths combine stored jobs, the
 * tracker's live entry and, for unfinished jobs that recovery can ask about, the provider's
 * current answer. Parallel variations of a run are merged into one status, and requests that name
 * a workflow but no job can also get the node's earlier successes as history.
 */
import { messageOf } from '../../../shared/failure.ts';
import type { GenerationStatusResponse } from '../../../shared/generation-answers.ts';
import { variationNumber } from '../../../shared/variation-jobs.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { readSidecar } from '../library/library-sidecar.ts';
import { createKeyRemover } from '../providers/failures.ts';
import type { BackendSettings } from '../providers/provider.ts';
import { normalizeProviderGenerationMetadata } from '../providers/provider-generation.ts';
import {
  describeEntry,
  describeJob,
  findOrderJobs,
  isUnfinishedJob,
  jobStartedAt,
  resultUrlsOf,
} from './job-status.ts';
import type { GenerationParts, HandlerRequest, HandlerResponse } from './parts.ts';
import { sidecarNodeId } from './result-files.ts';

type Status = Partial<GenerationStatusResponse> & { history?: unknown };

/**
 * Both are needed: the run id groups the variations, and the number in the job id orders them.
 */
const isVariationJob = ({ runId, jobId }: GenerationJob) =>
  Boolean(runId) && variationNumber(jobId) !== undefined;

/**
 * Answers requests for the status of a node's latest generation. Asks the provider if no open
 * request is doing so.
 */
export function createStatusHandlers({ jobs, tracker, recovery }: GenerationParts) {
  async function statusOf(
    nodeId: string,
    workflowId: string | undefined,
    settings: BackendSettings,
  ): Promise<Status> {
    const job = jobs.findLatestGenerationJob(nodeId, { workflowId });
    // History is looked up by workflow, so without a workflow id the status stays as it is.
    const withHistory = (status: Status, mergeUrls = true) =>
      workflowId ? withSuccessfulAttemptHistory(status, workflowId, nodeId, mergeUrls) : status;

    // The addresses of earlier runs are not merged in here, so that the list holds only this run's
    // variations. The history still names the earlier ones.
    if (job && isVariationJob(job)) {
      return withHistory(await getVariationRunStatus(job, settings), false);
    }
    const mayAsk = job && isUnfinishedJob(job) && recovery.canRecoverProviderTask(job);
    const live = tracker.getGeneration(nodeId, workflowId);
    // A live entry of another job is ignored once a stored job exists. Without a stored job, any
    // live entry of the node counts.
    const isCurrent = live && (!job || live.generationJobId === job.jobId);
    // A pending live entry is passed over if the provider can be asked, because the provider may
    // know more by now. Finished entries are answered at once.
    if (isCurrent && !(mayAsk && live.status === 'pending')) {
      return withHistory(describeEntry(live));
    }
    if (!job) {
      // The files don't say which project they belong to, and copied projects have the same node ids.
      const stored = workflowId ? undefined : readStoredResult(nodeId, settings);
      return stored ? withHistory(stored) : { status: 'none' };
    }
    const state = mayAsk ? await recovery.readCurrentStatus(job, settings) : describeJob(job);
    // A stored job that failed, or is pending and can't be asked about, is returned without
    // history.
    if (mayAsk || state.status === 'success') return withHistory(state);
    return state.status === 'pending'
      ? { ...state, label: state.label ?? 'Waiting for generation' }
      : state;
  }

  /**
   * The status of one order, whatever else the node has generated. Its variations count as one
   * generation.
   */
  async function jobStatusOf(
    jobId: string,
    nodeId: string,
    workflowId: string | undefined,
    settings: BackendSettings,
  ): Promise<Status> {
    const [job] = findOrderJobs(jobs, jobId);
    // A job with an id other than the one asked for means that the id stands for a whole order, so
    // its variations are answered together.
    if (job && job.jobId !== jobId) return getVariationRunStatus(job, settings);
    if (job) {
      return isUnfinishedJob(job) && recovery.canRecoverProviderTask(job)
        ? recovery.readCurrentStatus(job, settings)
        : describeJob(job);
    }
    // The node may have started another generation since, so the live entry counts only if it
    // carries the same job id.
    const live = tracker.getGeneration(nodeId, workflowId);
    return live?.generationJobId === jobId ? describeEntry(live) : { status: 'none' };
  }

  /** The combined status of the parallel requests of one run. */
  async function getVariationRunStatus(
    job: GenerationJob,
    settings: BackendSettings,
  ): Promise<Status> {
    // Sorted by variation number, so that the addresses keep the order of the variations,
    // whichever finished first.
    const readRun = () =>
      jobs
        .listGenerationJobsForNode(job.workflowId, job.nodeId)
        .filter((one) => one.runId === job.runId && isVariationJob(one))
        .sort((a, b) => variationNumber(a.jobId)! - variationNumber(b.jobId)!);
    // The returned statuses are dropped. The calls matter for what they change in the stored jobs,
    // which is why the run is read again afterwards.
    await Promise.all(
      readRun()
        .filter((one) => isUnfinishedJob(one) && recovery.canRecoverProviderTask(one))
        .map((one) => recovery.readCurrentStatus(one, settings)),
    );

    const run = readRun();
    // One unfinished variation is enough to answer with its status, even if others have succeeded.
    const open = run.find(isUnfinishedJob);
    if (open) {
      const status = describeJob(open);
      return { ...status, type: 'image', label: status.label ?? 'Waiting for variations' };
    }
    // One success makes the run a success. If variations 1 and 3 succeed and 2 fails, the
    // addresses of 1 and 3 are returned in that order, and the error of 2 becomes the note on
    // missing results.
    const succeeded = run.filter((one) => describeJob(one).status === 'success');
    const [first] = succeeded;
    if (first) {
      const resultUrls = succeeded.flatMap(resultUrlsOf);
      const lost = run.find((one) => !succeeded.includes(one));
      return {
        ...describeJob(first),
        type: 'image',
        resultUrl: resultUrls[0],
        resultUrls,
        ...(lost && { missingResults: lost.errorMessage ?? 'A variation failed' }),
      };
    }
    // If the second reading finds no jobs, the job passed in is described instead.
    const errorMessage = run[0]?.errorMessage ?? 'All variation generations failed';
    return { ...describeJob(run[0] ?? job), type: 'image', errorMessage };
  }

  function withSuccessfulAttemptHistory(
    status: Status,
    workflowId: string,
    nodeId: string,
    mergeUrls: boolean,
  ): Status {
    // Successful jobs without an address are left out, as there would be nothing to show for them.
    const succeeded = jobs
      .listGenerationJobsForNode(workflowId, nodeId)
      .filter((job) => job.status === 'succeeded' && resultUrlsOf(job).length > 0);
    // Relies on the list starting with the newest job. Its start time is used only if the status
    // has none.
    const [newest] = succeeded;
    if (!newest) return status;
    const history = succeeded.map((job) => {
      const { resultUrl, resultUrls, createdAt, generationStartedAt, ...described } =
        describeJob(job);
      const { provider, model, providerTaskId, providerTaskKind, providerGeneration } = described;
      return {
        jobId: job.jobId,
        attempt: job.attempt,
        resultUrl,
        resultUrls,
        createdAt,
        generationStartedAt,
        provider,
        model,
        providerTaskId,
        providerTaskKind,
        providerGeneration,
      };
    });
    // The status's own addresses come first, and the set drops repeats. With own result b and
    // earlier successes b and a, the list becomes b, a. A status without a result adds undefined,
    // which the filter removes.
    const own = [status.resultUrl, ...(status.resultUrls ?? [])];
    const earlier = mergeUrls ? succeeded.flatMap(resultUrlsOf) : [];
    return {
      ...status,
      history,
      resultUrls: [...new Set([...own, ...earlier])].filter((url) => url !== undefined),
      generationStartedAt: status.generationStartedAt ?? jobStartedAt(newest),
    };
  }

  /** The status of a node's latest generation, or of the order with the job id. */
  function readStatus(node: Record<string, unknown>, settings: BackendSettings) {
    // Blank strings and values of other types, such as arrays, count as not sent.
    const [workflowId, jobId] = [node.workflowId, node.jobId].map((value) =>
      typeof value === 'string' && value.trim() ? value.trim() : undefined,
    );
    const nodeId = String(node.nodeId);
    return jobId
      ? jobStatusOf(jobId, nodeId, workflowId, settings)
      : statusOf(nodeId, workflowId, settings);
  }

  function describeTrouble(error: unknown, settings: BackendSettings) {
    const reason = createKeyRemover(settings).fromText(messageOf(error));
    console.error('Status Check Error:', reason);
    return reason;
  }

  return {
    async generationStatusHandler(
      { params, query, settings }: HandlerRequest,
      response: HandlerResponse,
    ) {
      try {
        // The route's parameters are spread last, so they win over query fields of the same name.
        return response.json(await readStatus({ ...query, ...params }, settings));
      } catch (error) {
        return response.status(500).json({ error: describeTrouble(error, settings) });
      }
    },

    /** Answers for many nodes at once, with null for those whose status can't be read. */
    async generationStatusesHandler({ body, settings }: HandlerRequest, response: HandlerResponse) {
      const { nodes } = body as { nodes: Record<string, unknown>[] };
      // Each node catches its own error, so one failure can't reject the whole list. The answers
      // keep the order of the nodes sent.
      const statuses = nodes.map(async (node) => {
        try {
          return await readStatus(node, settings);
        } catch (error) {
          describeTrouble(error, settings);
          return null;
        }
      });
      return response.json(await Promise.all(statuses));
    },
  };
}

/**
 * The result of a generation outside of any project, which is known only from its description file.
 */
function readStoredResult(
  sentNodeId: string,
  { IMAGES_DIR, VIDEOS_DIR }: BackendSettings,
): Status | undefined {
  // The id becomes part of a file name, so it has to pass the same check as when descriptions are
  // written.
  const nodeId = sidecarNodeId(sentNodeId);
  if (!nodeId) return undefined;
  // Images are looked up first, so an image wins if both folders have a description for the node.
  for (const [type, folder] of [
    ['image', IMAGES_DIR],
    ['video', VIDEOS_DIR],
  ] as const) {
    const sidecar = readSidecar(folder, nodeId);
    if (!sidecar) continue;
    const { filename, createdAt, providerTaskId, providerTaskKind } = sidecar;
    return {
      status: 'success',
      resultUrl: `/library/${type}s/${filename}`,
      type,
      createdAt,
      providerTaskId,
      providerTaskKind,
      providerGeneration: normalizeProviderGenerationMetadata(sidecar.providerGeneration),
    };
  }
  return undefined;
}
