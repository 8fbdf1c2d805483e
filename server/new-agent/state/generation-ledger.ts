/*
 * Merges one stored generation job into a workflow's queue ledger. It first checks whether the job
 * tells anything new, then rebuilds the job's entry, derives its run from all jobs of that run and
 * appends an event. The given ledger is left unchanged: the caller receives a new one, together
 * with the phase, reason and details of the change.
 */
import { getRunStatus, isFinishedJobStatus } from '../../../shared/agent/queue-ledger.ts';
import { withoutUndefined } from '../../../shared/fields.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { textsOf } from './workflow-agent-state-form.ts';
import type {
  LedgerChange,
  LedgerJob,
  LedgerRun,
  QueueLedger,
} from './workflow-agent-state-types.ts';

const STATUS: Record<GenerationJob['status'], string> = {
  queued: 'queued',
  running: 'running',
  succeeded: 'done',
  failed: 'failed',
  cancelled: 'cancelled',
};
/**
 * Keyed by the ledger's words, so a job that succeeded is looked up as "done". Statuses that are
 * missing here become a started or updated event.
 */
const PHASE: Record<string, string> = {
  done: 'generation_completed',
  failed: 'generation_failed',
  cancelled: 'generation_cancelled',
};

/**
 * Adds the state of a generation to the ledger. Undefined when the ledger already has it, which is
 * common, since generations are reported again with each run and each status request.
 */
export function addGeneration(
  ledger: QueueLedger,
  generation: GenerationJob,
): LedgerChange | undefined {
  const { jobId, nodeId, updatedAt, phase, providerState, resultUrl, errorMessage } = generation;
  // A generation without a queue run gets a run of its own: job "x" belongs to run "generation:x".
  const runId = generation.runId || `generation:${jobId}`;
  // The second condition finds an entry that a queue planned under its own job id before the
  // generation existed.
  const known = ledger.jobs.find(
    (job) => job.jobId === jobId || (job.runId === runId && job.nodeId === nodeId),
  );
  // Without this check, a job that was dropped from the ledger would come back with the next
  // report. It only concerns unknown jobs; known ones are judged by their news.
  const isForgotten = !known && updatedAt <= (ledger.forgottenUntil ?? '');
  if (isForgotten || (known && !bringsNews(known, generation))) return undefined;

  const work = workOf(generation);
  const createdAt = known?.createdAt ?? generation.createdAt;
  const job: LedgerJob = { ...known, ...describeJob(generation, runId), createdAt };
  // The known entry may have another job id, and the new id may also be on a second entry. Both
  // are removed, so that the id occurs once.
  const jobs = [...ledger.jobs.filter((other) => other !== known && other.jobId !== jobId), job];

  // Taken from the new list, so it includes the job just described and can't be empty. The check
  // for completion below relies on that.
  const own = jobs.filter((other) => other.runId === runId);
  const stored = ledger.runs.find((run) => run.runId === runId);
  const run: LedgerRun = {
    ...stored,
    ...work,
    runId,
    origin: stored?.origin ?? (generation.runId ? 'queue' : 'generation'),
    status: getRunStatus(own),
    nodeIds: textsOf([...(stored?.nodeIds ?? []), ...own.map((other) => other.nodeId)]),
    createdAt: stored?.createdAt ?? createdAt,
    updatedAt,
    completedAt: own.every(({ status }) => isFinishedJobStatus(status)) ? updatedAt : undefined,
  };

  const { status } = job;
  const type = PHASE[status] ?? (known ? 'generation_updated' : 'generation_started');
  const event = {
    type,
    runId,
    jobId,
    nodeId,
    status,
    generationStatus: generation.status,
    phase,
    ...work,
    providerState,
    resultUrl,
    errorMessage,
    createdAt: new Date().toISOString(),
  };
  return {
    queueLedger: {
      ...ledger,
      runs: [...ledger.runs.filter((other) => other !== stored), run],
      jobs,
      events: [...ledger.events, event],
    },
    phase: type,
    reason: 'projected durable generation job into agent ledger',
    details: { runId, jobId, nodeId, status },
  };
}

const workOf = ({ provider, model, providerTaskId, providerTaskKind }: GenerationJob) =>
  withoutUndefined({ provider, model, providerTaskId, providerTaskKind });

/**
 * The ledger's entry for a generation. Fields that the generation doesn't have are kept; the error
 * message is removed when the generation no longer fails.
 */
function describeJob(generation: GenerationJob, runId: string): LedgerJob {
  // Callers put the result over the known entry, so a field that is left out keeps its old value,
  // while one that is set to undefined is cleared. That is why an empty list of results is left
  // out, but the error message and the completion time are written each time.
  const { jobId, nodeId, type, updatedAt, resultUrls, providerGeneration } = generation;
  const { phase, providerId, providerState, label, detail, resultUrl } = generation;
  const status = STATUS[generation.status];
  return {
    jobId,
    runId,
    nodeId,
    status,
    jobType: type,
    generationStatus: generation.status,
    ...workOf(generation),
    ...withoutUndefined({ phase, providerId, providerState, label, detail, resultUrl }),
    ...(resultUrls.length > 0 && { resultUrls }),
    providerGeneration,
    generationJobId: jobId,
    generationUpdatedAt: updatedAt,
    updatedAt,
    errorMessage: status === 'failed' ? generation.errorMessage : undefined,
    completedAt: isFinishedJobStatus(status) ? (generation.completedAt ?? updatedAt) : undefined,
  };
}

function bringsNews(known: LedgerJob, generation: GenerationJob) {
  // An entry without this time comes from a queue, not from a generation, so the first generation
  // is news. Later, an older report is dropped, and one with the same or a newer time counts only
  // if a listed field differs. Fields that the generation lacks aren't compared.
  const { generationUpdatedAt } = known;
  if (typeof generationUpdatedAt !== 'string') return true;
  if (generationUpdatedAt > generation.updatedAt) return false;
  const { jobId, status, phase, providerState, providerTaskId, resultUrl } = generation;
  const told = { generationJobId: jobId, generationStatus: status };
  const news = { ...told, phase, providerState, providerTaskId, resultUrl };
  return Object.entries(withoutUndefined(news)).some(([field, value]) => value !== known[field]);
}
