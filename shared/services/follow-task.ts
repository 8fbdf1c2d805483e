import { Failure, type FailureDetails } from '../failure.ts';
import { GENERATION_CANCELLED } from '../generation-answers.ts';
import { pause } from '../pause.ts';

/** No service works on a task for a day, and most keep its result no longer. */
export const LONGEST_TASK_MS = 24 * 60 * 60_000;

interface TaskState {
  status: 'success' | 'error' | 'pending';
  errorMessage?: string;
}

interface Waiting<Task> {
  /** In sentences such as "Waiting for Fal timed out". */
  service: string;
  /** After that, the caller stops waiting. The task goes on, and recovery asks for it. */
  limitMs: number;
  /** Before the next question; a service that asks for a longer pause gets it. */
  pauseMs: number | ((round: number) => number);
  /** Hears of a task that is still under way. */
  onPending?(task: Task, round: number): void;
  /** What to throw for a task that the service has ended without a result: a `taskEnded`. */
  describeEnd?(task: Task): Failure;
  describeTimeout?(trouble: unknown): Failure;
  /** Aborted once the service has stopped the task. */
  signal?: AbortSignal;
  sleep?(ms: number): Promise<unknown>;
}

/**
 * Waits for a paid task. Only the service's own word ends it: a question that fails, whatever the
 * reason, is asked again. This module also runs in a page.
 */
export async function followTask<Task extends TaskState>(
  read: () => Promise<Task>,
  {
    service,
    limitMs,
    pauseMs,
    onPending,
    describeEnd = ({ errorMessage }) => taskEnded(errorMessage || `${service} task failed`),
    describeTimeout = (cause) => new Failure(`Waiting for ${service} timed out`, { cause }),
    signal,
    sleep = pause,
  }: Waiting<Task>,
): Promise<Task> {
  const end = Date.now() + limitMs;
  for (let round = 1; ; round += 1) {
    if (signal?.aborted) throw generationCancelled();
    let trouble: unknown;
    try {
      const task = await read();
      if (task.status === 'success') return task;
      if (task.status === 'error') throw describeEnd(task);
      onPending?.(task, round);
    } catch (error) {
      if (hasTaskEnded(error)) throw error;
      trouble = error;
    }
    const usual = typeof pauseMs === 'number' ? pauseMs : pauseMs(round);
    const wait = Math.max(usual, Number((trouble as Failure | undefined)?.retryAfterMs) || 0);
    if (Date.now() + wait >= end) throw describeTimeout(trouble);
    await sleep(wait);
  }
}

/** A task's end without a result, in the service's words. Nobody asks for it any more. */
export const taskEnded = (message: string, details?: FailureDetails) =>
  new Failure(message, { ...details, taskEnded: true });

/** The person gave the order up before it cost anything. */
export const generationCancelled = () => taskEnded(GENERATION_CANCELLED);

export const hasTaskEnded = (error: unknown) => (error as Failure | undefined)?.taskEnded === true;

/** Whether a result may still be had; not where its host no longer has it, or nobody may fetch it. */
export function mayComeLater(error: unknown) {
  const { statusCode = 0, cause } = error as Failure;
  return ![400, 404, 410].includes(statusCode) && (cause as Failure)?.code !== 'ADDRESS_NOT_PUBLIC';
}
