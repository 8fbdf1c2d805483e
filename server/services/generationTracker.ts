/*
 * Follows generations by merging partial reports into full entries, which live in a map in memory
 * and, if they belong to a workflow, also in the job store. Completing and failing both run
 * through endGeneration, which runs through updateGeneration: that picks a base entry, merges the
 * report, saves the job and then decides whether the map takes the result. Saving comes first
 * because it gives the entry the job id by which later steps tell attempts apart. toDurableRecord
 * and entryOf translate between the two forms, and analytics events are sent on start, success and
 * failure.
 */
import { messageOf } from '../../shared/failure.ts';
import { withoutUndefined } from '../../shared/fields.ts';
import { classifyGenerationError, trackGeneration } from '../../shared/product-analytics.ts';
import type { ProviderGeneration } from '../../shared/workflow-node.ts';
import type { JobMetadata } from '../db/generation-job.ts';
import type { GenerationJob, GenerationJobRecord, GenerationJobs } from '../db/generation-jobs.ts';
import type { GenerationPhase, ProviderStatusEvent } from './providers/provider-adapter.ts';

/** The state of a node's newest generation. */
export interface LiveGenerationEntry extends Omit<ProviderStatusEvent, 'isOrdered' | 'hasClips'> {
  nodeId: string;
  /**
   * Without a workflow id the entry is never saved as a job and exists in memory only.
   */
  workflowId?: string;
  runId?: string;
  /**
   * Taken from the saved job. It tells one attempt of a node from another.
   */
  generationJobId?: string;
  attempt?: number;
  type?: 'image' | 'video' | 'generation';
  providerId?: string;
  provider?: string;
  model?: string;
  prompt?: string;
  status: 'pending' | 'success' | 'error';
  phase: GenerationPhase;
  resultUrl?: string;
  resultUrls?: string[];
  errorMessage?: string;
  metadata?: JobMetadata;
  /**
   * Used to measure latency, and to recognise the entry at cleanup if it has no job id.
   */
  startedAt: string;
  updatedAt: string;
  completedAt?: string;
}

/**
 * The changes to merge into an entry. Fields that are undefined are dropped before the merge, so
 * they can't erase known values.
 */
export type GenerationReport = Partial<Omit<LiveGenerationEntry, 'nodeId'>>;
/** The error's code and status are sent to the analytics service, but not stored. */
interface FailureReport extends GenerationReport {
  code?: string;
  statusCode?: number;
}

export interface GenerationListeners {
  /** Called with each job right after it was saved. */
  onJobSaved?: (job: GenerationJob) => void;
  /**
   * Called with completed generations, except those of older attempts, whose results the node
   * doesn't show.
   */
  onCompleted?: (generation: LiveGenerationEntry) => void;
}

export type GenerationTracker = ReturnType<typeof createGenerationTracker>;

/**
 * How long a finished entry stays in memory. Pending entries get twice as long, 30 minutes.
 */
export const FINAL_STATUS_TTL_MS = 15 * 60 * 1000;

const nowIso = () => new Date().toISOString();

const generationKey = (nodeId: string, workflowId?: string) =>
  workflowId ? `${workflowId}:${nodeId}` : nodeId;

/**
 * Keeps the state of each node's newest generation, and saves every change in the database at once.
 * No function throws, since a paid generation must not fail because its progress can't be saved.
 */
export function createGenerationTracker({
  jobs,
  onJobSaved,
  onCompleted,
}: GenerationListeners & { jobs: GenerationJobs }) {
  const generationStates = new Map<string, LiveGenerationEntry>();

  function findGenerationEntry(nodeId: string, workflowId?: string) {
    const key = generationKey(nodeId, workflowId);
    // With a workflow id only the exact key counts. Without one, the node may still be stored
    // under a workflow's key, so the entries are searched: a lookup of "n7" finds "wf1:n7". The
    // first match wins if several workflows have such a node.
    if (workflowId || generationStates.has(key)) return { key, entry: generationStates.get(key) };
    const found = [...generationStates].find(([, entry]) => entry.nodeId === nodeId);
    return { key: found?.[0] ?? key, entry: found?.[1] };
  }

  /** Saves the entry's job, and puts the job's id and attempt into the entry. */
  function persist(entry: LiveGenerationEntry, operation: 'create' | 'update') {
    if (!entry.workflowId) return;
    const record = toDurableRecord(entry);
    const saved = attempt(`Failed to ${operation} durable generation job:`, () =>
      // A run that starts again with the same id must not keep results of the earlier one.
      jobs.saveGenerationJob(operation === 'create' ? { ...NO_EARLIER_RESULT, ...record } : record),
    );
    // If saving failed, the entry keeps whatever id it had and goes on in memory.
    if (!saved) return;
    // The listener has its own guard, so that its failure can't keep the job's id and attempt out
    // of the entry below.
    attempt('Failed to project job into agent ledger:', () => onJobSaved?.(saved));
    entry.generationJobId = saved.jobId;
    entry.attempt = saved.attempt;
  }

  // A failed read looks the same as a job that doesn't exist, so callers go on to their next
  // choice.
  const findJob = (find: () => GenerationJob | undefined) =>
    attempt('Failed to read durable generation job:', find);

  /**
   * Whether the entry is the node's newest attempt. A late report of an older attempt only changes
   * that attempt's job.
   */
  function isNewestAttempt({ nodeId, workflowId, generationJobId }: LiveGenerationEntry) {
    if (!workflowId) return true;
    const latest = findJob(() => jobs.findLatestGenerationJob(nodeId, { workflowId }));
    // If no job is found or the read fails, the entry counts as the newest, so that progress stays
    // visible in memory.
    return !latest || latest.jobId === generationJobId;
  }

  // Drops the entry from memory after a while, provided that it is still the same generation in
  // the same status. The timer of a pending entry therefore does nothing once the generation has
  // ended, since the ending sets its own timer; nor does it touch a newer attempt under the same
  // key.
  function scheduleCleanup({ nodeId, workflowId, status, ...entry }: LiveGenerationEntry) {
    const key = generationKey(nodeId, workflowId);
    const token = entry.generationJobId ?? entry.startedAt;
    const drop = () => {
      const current = generationStates.get(key);
      const isSame = current && (current.generationJobId ?? current.startedAt) === token;
      if (isSame && current.status === status) generationStates.delete(key);
    };
    // Without unref, a waiting timer would keep the process alive for up to 30 minutes.
    setTimeout(drop, FINAL_STATUS_TTL_MS * (status === 'pending' ? 2 : 1)).unref();
  }

  function startGeneration(nodeId: string, report: GenerationReport = {}) {
    if (!nodeId) return undefined;
    const now = nowIso();
    // The report comes after the defaults and so can replace them, even the start time, but not
    // the node's id.
    const entry: LiveGenerationEntry = {
      status: 'pending',
      phase: 'queued',
      label: 'Preparing request',
      detail: 'Starting generation',
      startedAt: now,
      updatedAt: now,
      ...withoutUndefined(report),
      nodeId,
    };
    persist(entry, 'create');
    generationStates.set(generationKey(nodeId, entry.workflowId), entry);
    // This has to follow persist, because the cleanup remembers the job id that persist put into
    // the entry.
    scheduleCleanup(entry);
    recordProductGeneration('started', entry);
    return entry;
  }

  function updateGeneration(nodeId: string, report: GenerationReport = {}) {
    if (!nodeId) return undefined;
    const { workflowId, generationJobId } = report;
    const live = findGenerationEntry(nodeId, workflowId);
    // A job named by the report comes first, so that a late report is merged into its own attempt.
    // If attempt 2 is live and a report names the job of attempt 1, the stored attempt 1 is the
    // base. Next come the live entry and the workflow's latest stored job, which serves when
    // memory has lost the entry. If there is none of these, a generation is started.
    const base =
      entryOf(generationJobId && findJob(() => jobs.getGenerationJob(generationJobId))) ??
      live.entry ??
      entryOf(workflowId && findJob(() => jobs.findLatestGenerationJob(nodeId, { workflowId }))) ??
      startGeneration(nodeId, report)!;
    // The merge makes a new object, so entries returned earlier don't change.
    const entry = { ...base, ...withoutUndefined(report), nodeId, updatedAt: nowIso() };
    persist(entry, 'update');
    // A live entry keeps the key under which it was found, which can contain a workflow id that
    // the report lacks.
    const key = live.entry ? live.key : generationKey(nodeId, entry.workflowId);
    if (isNewestAttempt(entry)) generationStates.set(key, entry);
    return entry;
  }

  function endGeneration(nodeId: string, report: GenerationReport) {
    // The time of this call replaces a completion time in the report.
    const entry = updateGeneration(nodeId, { ...report, completedAt: nowIso() });
    // The end of an older attempt has been saved by now. It needs no cleanup, as the map never
    // took it, and the listener isn't told.
    if (!entry || !isNewestAttempt(entry)) return entry;
    scheduleCleanup(entry);
    // The status is checked because a caller's report can override the one that completeGeneration
    // sets.
    if (entry.status === 'success') {
      attempt('Failed to persist automatic take review:', () => onCompleted?.(entry));
    }
    return entry;
  }

  return {
    startGeneration,
    updateGeneration,

    completeGeneration(nodeId: string, report: GenerationReport = {}) {
      const entry = endGeneration(nodeId, {
        status: 'success',
        phase: 'complete',
        label: 'Generation complete',
        detail: 'Result saved',
        providerState: 'success',
        ...withoutUndefined(report),
      });
      // Endings of older attempts are counted too, since endGeneration returns their entries as
      // well.
      if (entry) recordProductGeneration('succeeded', entry);
      return entry;
    },

    // The code and status are split off here, so they never reach the entry or the job.
    failGeneration(nodeId: string, { code, statusCode, ...report }: FailureReport = {}) {
      const entry = endGeneration(nodeId, {
        status: 'error',
        phase: 'failed',
        label: 'Task failed',
        detail: report.errorMessage || 'Generation failed',
        ...withoutUndefined(report),
      });
      if (!entry) return undefined;
      const { errorMessage, detail } = entry;
      recordProductGeneration(
        'failed',
        entry,
        classifyGenerationError({ errorMessage, detail, code, statusCode }),
      );
      return entry;
    },

    // Looks in memory only, so the answer is undefined once the cleanup has dropped the entry.
    getGeneration: (nodeId: string, workflowId?: string) =>
      findGenerationEntry(nodeId, workflowId).entry,
  };
}

/** Sends the event without delaying the generation. */
function recordProductGeneration(
  status: 'started' | 'succeeded' | 'failed',
  { type, model = '', providerId, provider, startedAt }: LiveGenerationEntry,
  failure: object = {},
) {
  // A start time in the future gives 0. One that can't be parsed gives NaN, and then the latency
  // is left out of the event.
  const latency = Math.max(0, Date.now() - Date.parse(startedAt));
  trackGeneration(
    {
      kind: type || 'generation',
      status,
      model,
      provider: providerId || provider || '',
      managed: false,
      node_type: type ?? '',
      ...(status !== 'started' && Number.isFinite(latency) && { latency_ms: latency }),
      ...failure,
    },
    { surface: 'desktop' },
  );
}

/**
 * Runs the work, and turns an exception into a logged line and undefined. The work must be
 * synchronous, since the rejection of a promise would not be caught here.
 */
function attempt<Result>(complaint: string, work: () => Result) {
  try {
    return work();
  } catch (error) {
    console.error(`[Generation Tracker] ${complaint}`, messageOf(error));
    return undefined;
  }
}

const DURABLE_STATUS = { success: 'succeeded', error: 'failed' } as const;

function toDurableRecord({
  generationJobId,
  attempt: _attempt,
  status,
  ...entry
}: LiveGenerationEntry): GenerationJobRecord {
  // A pending entry is stored as queued or running depending on its phase; a finished one ignores
  // the phase.
  const runningStatus = entry.phase === 'queued' ? 'queued' : 'running';
  const durableStatus = status === 'pending' ? runningStatus : DURABLE_STATUS[status];
  // An error text left over from an earlier report is saved as null unless the status is an error,
  // and a pending job has no completion time.
  return {
    ...withoutUndefined(entry),
    ...(generationJobId && { jobId: generationJobId }),
    status: durableStatus,
    errorMessage: status === 'error' ? entry.errorMessage : null,
    completedAt: status === 'pending' ? null : (entry.completedAt ?? nowIso()),
  };
}

/**
 * Spread beneath the new record, so results that the report already brings win over these blanks.
 */
const NO_EARLIER_RESULT = {
  providerTaskId: null,
  providerTaskKind: null,
  providerState: null,
  providerGeneration: {},
  resultUrl: null,
  resultUrls: [],
} satisfies GenerationJobRecord;

/**
 * Each status not listed here becomes pending in entryOf.
 */
const LIVE_STATUS: Partial<Record<GenerationJob['status'], LiveGenerationEntry['status']>> = {
  succeeded: 'success',
  failed: 'error',
};

/** The entry of a stored job. */
function entryOf(job: GenerationJob | '' | undefined): LiveGenerationEntry | undefined {
  // The empty string comes from the && lookups in updateGeneration. It has to become undefined, or
  // the ?? chain there would stop at it.
  if (!job) return undefined;
  const { jobId, inputSignature, createdAt, providerGeneration, resultUrls, ...fields } = job;
  // An empty list of results or a providerGeneration without a provider id is only a blank, so
  // neither is copied into the entry.
  return {
    ...fields,
    generationJobId: jobId,
    status: LIVE_STATUS[job.status] ?? 'pending',
    phase: job.phase ?? 'queued',
    startedAt: job.startedAt ?? createdAt,
    ...(resultUrls.length > 0 && { resultUrls }),
    ...(providerGeneration.providerId !== undefined && {
      providerGeneration: providerGeneration as unknown as ProviderGeneration,
    }),
  };
}
