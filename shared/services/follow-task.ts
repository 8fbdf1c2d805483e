import { Failure, type FailureDetails, messageOf } from '../failure.ts';
import { joinSentences } from '../failure-text.ts';
import { GENERATION_CANCELLED } from '../generation-answers.ts';
import { pause } from '../pause.ts';
import { MAY_HAVE_BEEN_CHARGED } from './charge-warning.ts';
import { isAboutContent } from './refusals.ts';

/**
 * The longest time that a task is followed. Services finish sooner, and most delete results after a
 * day.
 */
export const LONGEST_TASK_MS = 24 * 60 * 60_000;

/**
 * The pause after the first look at a finished task that finds no result. Each further one is longer, so that
 * the service has one and a half minutes to deliver what was paid.
 */
const NEXT_LOOK_MS = 3000;

/** The most that one question counts as waiting time. */
const LONGEST_QUESTION_MS = 60_000;

interface TaskState {
  status: 'success' | 'error' | 'pending';
  errorMessage?: string;
}

interface Waiting<Task> {
  /** The service's name for messages such as "Waiting for Fal timed out". */
  service: string;
  /**
   * How long the caller waits. The task continues after that, and recovery asks for its result
   * later.
   */
  limitMs: number;
  /** The pause between two status requests. A service can ask for a longer one. */
  pauseMs: number | ((round: number) => number);
  /** Called after each status request that finds the task still running. */
  onPending?(task: Task, round: number): void;
  /**
   * Makes the error for a task that the service ended without a result. It has to be a `taskEnded`
   * error.
   */
  describeEnd?(task: Task): Failure;
  describeTimeout?(trouble: unknown): Failure;
  /** Aborted when the service has cancelled the task. */
  signal?: AbortSignal;
  sleep?(ms: number): Promise<unknown>;
}

/**
 * Waits for a paid task to finish. Only an answer of the service ends the wait: a status request
 * that fails is repeated, since the task may still succeed. Also runs in the page.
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
  let leftMs = limitMs;
  let looksInVain = 0;
  for (let round = 1; ; round += 1) {
    if (signal?.aborted) throw generationCancelled();
    let trouble: unknown;
    const askedAt = Date.now();
    try {
      const task = await read();
      if (task.status === 'success') return task;
      if (task.status === 'error') throw describeEnd(task);
      onPending?.(task, round);
    } catch (error) {
      if (hasTaskEnded(error)) throw error;
      if (tellsRefusedContent(error)) {
        throw taskEnded(messageOf(error), { ...(error as Failure), cause: error });
      }
      looksInVain = lacksResult(error) ? looksInVain + 1 : 0;
      if (looksInVain >= LOOKS_FOR_RESULT) {
        throw taskEnded(joinSentences(messageOf(error), MAY_HAVE_BEEN_CHARGED), { cause: error });
      }
      trouble = error;
    }
    const usual = typeof pauseMs === 'number' ? pauseMs : pauseMs(round);
    const asked = Number((trouble as Failure | undefined)?.retryAfterMs) || 0;
    const wait = Math.max(usual, asked, NEXT_LOOK_MS * looksInVain ** 2);
    // The clock alone would also count the hours in which the computer slept.
    leftMs -= Math.min(Date.now() - askedAt, LONGEST_QUESTION_MS) + wait;
    if (leftMs <= 0) throw describeTimeout(trouble);
    await sleep(wait);
  }
}

/**
 * The error for a task that the service ended without a result. Nobody asks for its result again.
 */
export const taskEnded = (message: string, details?: FailureDetails) =>
  new Failure(message, { ...details, taskEnded: true });

/** The error for a generation that the person cancelled before it cost anything. */
export const generationCancelled = () => taskEnded(GENERATION_CANCELLED);

export const hasTaskEnded = (error: unknown) => (error as Failure | undefined)?.taskEnded === true;

/**
 * Whether a question about a task was answered with the HTTP status of a service that can't answer now. That
 * says nothing of the task, whatever its words are.
 */
export const isPassingTrouble = (status: unknown) =>
  status === 408 || status === 429 || Number(status) >= 500;

/** Whether the answer to a question about a task says that its content was refused, which is final. */
export function tellsRefusedContent(error: unknown) {
  const { statusCode, httpStatus, providerError } = error as Failure;
  const isAnswer = providerError !== undefined && !isPassingTrouble(statusCode ?? httpStatus);
  return isAnswer && isAboutContent(error as Failure);
}

/** How often a service must say in a row that a result is missing before it is believed. */
export const LOOKS_FOR_RESULT = 5;
const GONE = 410;

/** The error for a task that is finished, but without a failure or a result. */
export const finishedWithoutResult = (message: string) =>
  new Failure(message, { statusCode: GONE });

export const lacksResult = (error: unknown) => (error as Failure | undefined)?.statusCode === GONE;

/** HTTP statuses by which a service says that the task or its result doesn't exist. */
const NOTHING_THERE = [400, 404, GONE];

/** Whether the service itself answered that it has no such task or result. */
export function saysNothingIsThere(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { statusCode, httpStatus, cause } = error as Failure;
  return NOTHING_THERE.includes(Number(statusCode ?? httpStatus)) || saysNothingIsThere(cause);
}

/**
 * Whether a result that could not be fetched may be available later. It isn't when the host has
 * deleted it. An address that is refused for now may be another one once a VPN is off.
 */
export const mayResultComeLater = (error: unknown) =>
  !NOTHING_THERE.includes((error as Failure).statusCode ?? 0);
