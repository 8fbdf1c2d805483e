/*
 * Makes a video with Runware by ordering a task once and then polling it until it ends or the
 * longest wait is over. The task's id is created here before the order, so the order and the later
 * readings share it. The answer to the order counts as the first reading. While the task is
 * pending, its state or progress goes to the caller through `onStatus`.
 */
import { randomUUID } from 'node:crypto';
import { lookUp, lowerCaseOf } from '../../../shared/fields.ts';
import { followTask, taskEnded } from '../../../shared/services/follow-task.ts';
import { durationFromEnvironment } from '../../utils/duration-from-environment.ts';
import type { Order, VideoAdapterRequest } from '../providers/provider-adapter.ts';
import { orderFromRunware, RUNWARE_TASK } from './order.ts';
import { getRunwareTaskRecord, type RunwareTaskRecord, taskRecordFromPayload } from './tasks.ts';
import { RUNWARE_VIDEO_MODELS } from './video-models.ts';
import { toRunwareVideoTask } from './video-request.ts';

export const isRunwareVideoModel = (modelId: string) =>
  lookUp(RUNWARE_VIDEO_MODELS, lowerCaseOf(modelId)) !== undefined;

const LONGEST_WAIT_MS = durationFromEnvironment('RUNWARE_VIDEO_MAX_WAIT_MS', 20 * 60_000, 1000);
const FIRST_POLL_MS = durationFromEnvironment('RUNWARE_VIDEO_INITIAL_POLL_MS', 2000);
const LONGEST_POLL_MS = durationFromEnvironment('RUNWARE_VIDEO_MAX_POLL_MS', 8000);
/**
 * With the defaults this is the smaller of 8000 and 2000 × 1.5, so 3000 ms. The upper limit
 * applies only to these later pauses, not to the first one.
 */
const LATER_POLLS_MS = Math.min(LONGEST_POLL_MS, Math.ceil(FIRST_POLL_MS * 1.5));

export async function generateRunwareVideo(request: Order<VideoAdapterRequest>) {
  const { apiKey, onStatus, cancelSignal, signal } = request;
  const taskId = randomUUID();
  const task = {
    taskType: 'videoInference',
    taskUUID: taskId,
    ...toRunwareVideoTask(request),
    deliveryMethod: 'async',
    includeCost: true,
  };
  const label = 'Runware video generation';
  const orderedAt = Date.now();
  const answer = await orderFromRunware(task, { apiKey, label, onStatus, cancelSignal });

  // The first call of `read` uses up this record. Clearing it there makes the later calls ask
  // Runware; otherwise they would return the same old state again and again.
  let first: RunwareTaskRecord | undefined = taskRecordFromPayload(answer, { taskId });
  const read = async () => {
    const record = first ?? (await getRunwareTaskRecord({ taskId, apiKey, orderedAt }));
    first = undefined;
    return record;
  };
  const { resultUrls, cost, draftId } = await followTask(read, {
    service: 'Runware',
    limitMs: LONGEST_WAIT_MS,
    signal,
    pauseMs: (round) => (round === 1 ? FIRST_POLL_MS : LATER_POLLS_MS),
    describeEnd: ({ errorMessage, statusCode, providerError }) =>
      taskEnded(`${label} failed: ${errorMessage}`, { statusCode, providerError }),
    onPending: ({ providerState, progress }, round) =>
      onStatus?.({
        phase: 'running',
        label: 'Waiting on Runware',
        providerState,
        providerTaskId: taskId,
        providerTaskKind: RUNWARE_TASK,
        detail:
          progress === undefined
            ? `Task status: ${providerState} (poll ${round})`
            : `Task progress: ${progress}%`,
      }),
  });
  return { videoUrl: resultUrls![0]!, taskId, cost, draftId };
}
