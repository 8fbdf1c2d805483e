import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type AgentRunEvent, isFinishedRunStatus } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import { isDocumentName, readJson, readUpTo, unlessMissing, writeJson } from '../../utils/files.ts';
import { readRunHead, readRunRecord, toRunFile } from './run-file-form.ts';
import type { AgentRunRecord, RunHead, ShownRun } from './run-record.ts';

const SUFFIX = '.json';

export type RunFiles = ReturnType<typeof createRunFiles>;

/**
 * Stores each run in a file. The events of an active run are in a log beside it, so that neither
 * slows the other down. At its end, the events are moved into the file.
 */
export function createRunFiles(folder: string) {
  const fileOf = (runId: string) => join(folder, runId + SUFFIX);
  const logOf = (runId: string) => join(folder, `${runId}.log`);

  function readWhole(runId: string) {
    const run = readRunRecord(readJson(fileOf(runId)), runId);
    // The log may remain if the process was killed before deleting it.
    if (!run || isFinishedRunStatus(run.status)) return run;
    const events = readLog(runId);
    return { ...run, events, updatedAt: events.at(-1)?.createdAt ?? run.updatedAt };
  }

  function readLog(runId: string) {
    const log = unlessMissing(() => readFileSync(logOf(runId), 'utf8')) ?? '';
    const events = new Map<string, AgentRunEvent>();
    for (const line of log.split('\n')) {
      try {
        const event = JSON.parse(line);
        events.set(event.eventId, event);
      } catch {
        // The line is incomplete because the process was killed or the disk was full. Its event was
        // written again, or was never reported.
      }
    }
    return [...events.values()];
  }

  /** Reads a run's file only up to this field. The last ones describe the whole canvas. */
  function readBefore(runId: string, field: string) {
    const start = readUpTo(fileOf(runId), `,\n  "${field}": `);
    return start === undefined ? readJson(fileOf(runId)) : JSON.parse(`${start}}`);
  }

  return {
    write(run: AgentRunRecord) {
      writeJson(fileOf(run.runId), toRunFile(run), { secret: true });
      if (isFinishedRunStatus(run.status)) rmSync(logOf(run.runId), { force: true });
    },

    addToLog(runId: string, events: readonly AgentRunEvent[]) {
      if (!events.length) return;
      const lines = events.map((event) => `\n${JSON.stringify(event)}`).join('');
      appendFileSync(logOf(runId), lines, { mode: 0o600, flush: true });
    },

    remove(runId: string) {
      try {
        for (const path of [fileOf(runId), logOf(runId)]) rmSync(path, { force: true });
      } catch (error) {
        console.error('[New Agent] failed to delete persisted run:', messageOf(error));
      }
    },

    read: (runId: string) => unlessDamaged(() => readWhole(runId)),

    /** Reads what the window shows of a finished run, without what was needed to continue it. */
    readShown: (runId: string): ShownRun | undefined =>
      unlessDamaged(() => readRunRecord(readBefore(runId, 'effectiveMessage'), runId)),

    /** Finished runs with only the data for lists, active ones completely. */
    loadPersistedRuns(): (RunHead | AgentRunRecord)[] {
      const names = unlessDamaged(() => {
        mkdirSync(folder, { recursive: true });
        return readdirSync(folder).filter(isDocumentName);
      });
      return (names ?? []).flatMap((name) => {
        const runId = name.slice(0, -SUFFIX.length);
        const head = unlessDamaged(() => readRunHead(readBefore(runId, 'events'), runId));
        if (!head || isFinishedRunStatus(head.status)) return head ?? [];
        return unlessDamaged(() => readWhole(runId)) ?? [];
      });
    },
  };
}

/** Returns undefined for a run that can't be read, so that the others are still loaded. */
function unlessDamaged<Found>(read: () => Found) {
  try {
    return read();
  } catch (error) {
    console.error('[New Agent] failed to load persisted runs:', messageOf(error));
    return undefined;
  }
}
