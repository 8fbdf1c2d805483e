/*
 * Keeps asking the backend about a job that is over here but may still deliver, and compares the
 * answer with what the node already shows. The polling lives in an effect and feeds one state,
 * from which everything else is derived at render.
 */
import { useEffect, useState } from 'react';
import type { GenerationStatusResponse } from '../../../shared/generation-answers.ts';
import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import { getGenerationStatus } from '../../backend/generation.ts';
import { resultUrlsOf } from '../../document/results/image-results.ts';
import { mediaUrlKey } from '../../document/results/media-key.ts';
import { useScene } from '../../document/store.ts';
import { addLateResultOf, useNodeOfJob } from '../../queue/index.ts';
import { isLive, type QueueJob } from '../../queue/queue-job.ts';

const ASK_EVERY = 5000;

export const isAwaited = (job: QueueJob) => job.mayStillCome === true && !isLive(job);

/**
 * The late result of a run that the person has stopped waiting for, with the function that adds it to
 * the node.
 */
export function useLateResult(job: QueueJob) {
  const node = useNodeOfJob(job);
  const answer = useAnswer(job);
  // Without a node the set is empty, so any result counts as new, but add stays undefined because
  // there is nowhere to put it.
  const known = new Set(node && resultUrlsOf(node).map(mediaUrlKey));
  const isNew = answer && resultUrlsOf(answer).some((url) => !known.has(mediaUrlKey(url)));
  return {
    isNew,
    url: answer?.resultUrl,
    add:
      isNew && node && !isNodeAtWork(node)
        ? () => addLateResultOf(job, node.id, answer)
        : undefined,
    news: isNew ? 'A result came later' : answer && describe(answer, job),
  };
}

function describe(answer: GenerationStatusResponse, job: QueueJob) {
  if (answer.status === 'pending') return 'A late result will wait here';
  const isOnCard = answer.status === 'success' && job.status === 'cancelled';
  return isOnCard ? 'Its result is on the node' : undefined;
}

function useAnswer(job: QueueJob) {
  const { nodeId, jobId } = job;
  const workflowId = useScene((scene) => scene.workflowId);
  const [answer, setAnswer] = useState<GenerationStatusResponse>();
  const isAsked = isAwaited(job);
  useEffect(() => {
    if (!isAsked) return;
    let isShown = true;
    const ask = async () => {
      // A failed request becomes undefined, which is treated like a pending answer: it is asked
      // again after 5000 ms. The wait begins only once a request has ended, so requests of one
      // effect don't overlap.
      const next = await getGenerationStatus(nodeId, workflowId, jobId).catch(() => undefined);
      if (!isShown) return;
      setAnswer(next);
      if (!next || next.status === 'pending') setTimeout(() => isShown && ask(), ASK_EVERY);
    };
    ask();
    return () => {
      // Stops both an answer on its way and a timer that is already set, as each checks the flag
      // first.
      isShown = false;
    };
  }, [isAsked, nodeId, workflowId, jobId]);
  return answer;
}
