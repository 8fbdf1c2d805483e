import type { Failure } from '../../../shared/failure.ts';
import {
  ANSWER_LOST,
  type OrderWatch,
  paidRequest,
  type Upload,
} from '../../../shared/services/paid-request.ts';
import {
  askRunware,
  errorOf,
  isKnownTask,
  isRecoverableRunwareTimeout,
  type RunwareAnswer,
  type RunwareTask,
  refusalOf,
  statusOf,
} from './api.ts';

export const RUNWARE_TASK = 'runware';

/**
 * Sends a paid task. We choose its id and report it first, so that the result can still be fetched
 * if the answer is lost. Errors that are certain to mean that the task doesn't run are marked as
 * final.
 */
export async function orderFromRunware(
  task: RunwareTask & { taskUUID: string },
  { apiKey, label, ...watch }: OrderWatch & { apiKey: string; label: string },
): Promise<RunwareAnswer> {
  watch.onStatus?.({
    phase: 'submitting',
    label: 'Submitting to Runware',
    detail: `Creating ${task.model} task`,
    providerTaskId: task.taskUUID,
    providerTaskKind: RUNWARE_TASK,
  });
  const send = async (upload: Upload) => {
    const answer = await askRunware(task, apiKey, label, upload);
    const error = errorOf(answer, task.taskUUID);
    if (!error) return answer;
    const isRunning =
      isKnownTask(error) || isRecoverableRunwareTimeout(error, statusOf(error, answer.statusCode));
    if (isRunning) return { ...answer, errors: [] };
    throw refusalOf(answer, error, label);
  };
  try {
    return await paidRequest('Runware', send, { ...watch, isDoneOnce: true });
  } catch (error) {
    const isOpen = (error as Failure).code === ANSWER_LOST;
    throw isOpen ? error : Object.assign(error as Failure, { taskEnded: true });
  }
}
