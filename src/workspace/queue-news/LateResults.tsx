/*
 * Mounts one invisible component for each awaited job, because a hook can't be called in a loop of
 * changing length, and notes a late result in the queue.
 */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { generationQueue } from '../../queue/index.ts';
import type { QueueJob } from '../../queue/queue-job.ts';
import { isAwaited, useLateResult } from '../queue-panel/use-late-result.ts';

/** Watches the runs that the person has stopped waiting for, in case their results still arrive. */
export function LateResults() {
  // The filter makes a new array each time, so useShallow compares its members to avoid needless
  // renders.
  const awaited = useStore(
    generationQueue.store,
    useShallow(({ jobs }) => jobs.filter((job) => isAwaited(job) && !job.cameLate)),
  );
  return awaited.map((job) => <LateResult key={job.jobId} job={job} />);
}

function LateResult({ job }: { job: QueueJob }) {
  const { isNew } = useLateResult(job);
  const { jobId } = job;
  useEffect(() => {
    if (isNew) generationQueue.noteLateResult(jobId);
  }, [isNew, jobId]);
  return null;
}
