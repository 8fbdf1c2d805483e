import { type AgentRunEvent, isFinishedRunStatus } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import type { RunFiles } from './run-files.ts';
import type { AgentRunRecord } from './run-record.ts';

const WRITE_EVERY_MS = 500;

interface Unwritten {
  run: AgentRunRecord;
  events: AgentRunEvent[];
  /** The run itself has changed, so its whole file is written, not only its events. */
  needsWholeFile: boolean;
  timer?: NodeJS.Timeout;
}

/**
 * Writes the changes of runs to the disk, at most twice a second. New events are added to the run's
 * log; for other changes its whole file is written. `write` does that at once.
 */
export function createRunWriter(files: RunFiles) {
  const unwritten = new Map<string, Unwritten>();

  function changesOf(run: AgentRunRecord) {
    const changes = unwritten.get(run.runId) ?? { run, events: [], needsWholeFile: false };
    changes.timer ??= setTimeout(() => write(run), WRITE_EVERY_MS).unref();
    unwritten.set(run.runId, changes);
    return changes;
  }

  /** Writes the waiting changes. True when the run is completely on the disk. */
  function write(run: AgentRunRecord) {
    const changes = unwritten.get(run.runId);
    if (!changes) return true;
    forget(run.runId);
    try {
      const hasEnded = isFinishedRunStatus(run.status);
      if (changes.needsWholeFile || hasEnded) files.write(run);
      changes.needsWholeFile = false;
      if (!hasEnded) files.addToLog(run.runId, changes.events);
      return true;
    } catch (error) {
      console.error('[New Agent] failed to persist run:', messageOf(error));
      // Keep the changes, so that they are written with the next one.
      unwritten.set(run.runId, { ...changes, timer: undefined });
      return false;
    }
  }

  function forget(runId: string) {
    clearTimeout(unwritten.get(runId)?.timer);
    unwritten.delete(runId);
  }

  return {
    noteEvent(run: AgentRunRecord, event: AgentRunEvent) {
      changesOf(run).events.push(event);
    },
    noteChange(run: AgentRunRecord) {
      changesOf(run).needsWholeFile = true;
    },
    write,
    writeAll() {
      for (const { run } of [...unwritten.values()]) write(run);
    },
    forget,
  };
}
