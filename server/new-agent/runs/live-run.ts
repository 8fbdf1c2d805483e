import { isFinishedRunStatus } from '../../../shared/agent/run.ts';
import type { UserPart } from '../model-parts.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

/** The state of a run that exists only while this process works on it. */
interface LiveRun {
  /** Aborted when the run ends, which also ends everything that the run waits for. */
  abortController: AbortController;
  /** Whether the run's loop is active or scheduled. */
  agentLoopActive: boolean;
  /** Whether the model was already reminded to generate its nodes. */
  wasRemindedToQueue: boolean;
  /** The prepared attachments, which all steps share. */
  attachmentParts?: Promise<UserPart[]>;
  /** What of the message and the canvas was too much for the assistant. */
  leftOut?: string[];
}

const liveRuns = new WeakMap<AgentRunRecord, LiveRun>();

export function liveRunOf(run: AgentRunRecord): LiveRun {
  const known = liveRuns.get(run);
  if (known) return known;
  const live: LiveRun = {
    abortController: new AbortController(),
    agentLoopActive: false,
    wasRemindedToQueue: false,
  };
  liveRuns.set(run, live);
  return live;
}

/** Whether the run can only be continued by this process, and its loop isn't active. */
export const needsContinuation = (run: AgentRunRecord) =>
  !isFinishedRunStatus(run.status) &&
  run.status !== 'waiting_for_generation' &&
  !run.pendingToolCalls.size &&
  !liveRunOf(run).agentLoopActive;
