import { type AgentRunEvent, isFinishedRunStatus } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import type { RunFiles } from './run-files.ts';
import type { AgentRunRecord } from './run-record.ts';

const WRITE_EVERY_MS = 500;

interface Unwritten {
  run: AgentRunRecord;
  events: AgentRunEvent[];
  /** More than events has changed. */
  isWhole: boolean;
  timer?: NodeJS.Timeout;
}

/**
 * Brings changes of runs to the disk, twice a second however fast they come: events alone into the
 * run's log, anything else by writing its file anew. `write` does at once what can't wait.
 */
export function createRunWriter(files: RunFiles) {
  const unwritten = new Map<string, Unwritten>();

  function changesOf(run: AgentRunRecord) {
    const changes = unwritten.get(run.runId) ?? { run, events: [], isWhole: false };
    changes.timer ??= setTimeout(() => write(run), WRITE_EVERY_MS).unref();
    unwritten.set(run.runId, changes);
    return changes;
  }

  /** Whether all of the run is on the disk now. */
  function write(run: AgentRunRecord) {
    const changes = unwritten.get(run.runId);
    if (!changes) return true;
    forget(run.runId);
    try {
      const hasEnded = isFinishedRunStatus(run.status);
      if (changes.isWhole || hasEnded) files.write(run);
      changes.isWhole = false;
      if (!hasEnded) files.addToLog(run.runId, changes.events);
      return true;
    } catch (error) {
      console.error('[New Agent] failed to persist run:', messageOf(error));
      // The next change takes it along.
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
      changesOf(run).isWhole = true;
    },
    write,
    writeAll() {
      for (const { run } of [...unwritten.values()]) write(run);
    },
    forget,
  };
}
