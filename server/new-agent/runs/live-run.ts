import { isFinishedRunStatus } from '../../../shared/agent/run.ts';
import type { UserPart } from '../model-parts.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

/** What a run has only while this process works on it. */
interface LiveRun {
  /** Goes off when the run ends, and with it all that the run waits for. */
  end: AbortController;
  /** The run is being moved on, or is about to be. */
  isLooping: boolean;
  /** The model has been told once to generate what it made. */
  wasNudged: boolean;
  /** What was attached, as each step shows it. */
  attachmentParts?: Promise<UserPart[]>;
}

const liveRuns = new WeakMap<AgentRunRecord, LiveRun>();

export function liveRunOf(run: AgentRunRecord): LiveRun {
  const known = liveRuns.get(run);
  if (known) return known;
  const live: LiveRun = { end: new AbortController(), isLooping: false, wasNudged: false };
  liveRuns.set(run, live);
  return live;
}

/** Whether nobody but this process can move the run on, and nothing here does. */
export const isLeftToUs = (run: AgentRunRecord) =>
  !isFinishedRunStatus(run.status) &&
  run.status !== 'waiting_for_generation' &&
  !run.pendingToolCalls.size &&
  !liveRunOf(run).isLooping;
