import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type AgentRunEvent, isFinishedRunStatus } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import { readJson, readStart, unlessMissing, writeJson } from '../../utils/files.ts';
import { readRunHead, readRunRecord, toRunFile } from './run-file-form.ts';
import type { AgentRunRecord, RunHead } from './run-record.ts';

const SUFFIX = '.json';
const HEAD_BYTES = 16 * 1024;

export type RunFiles = ReturnType<typeof createRunFiles>;

/**
 * A file for each run. The events of an active one are in a log beside it, so that neither takes longer
 * to write when the other grows; at its end the run has all in its file.
 */
export function createRunFiles(folder: string) {
  const fileOf = (runId: string) => join(folder, runId + SUFFIX);
  const logOf = (runId: string) => join(folder, `${runId}.log`);

  function readWhole(runId: string) {
    const run = readRunRecord(readJson(fileOf(runId)), runId);
    // A finished one may have been killed before its log was removed.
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
        // Cut off by a killed process or a full disk; then it came again, or nobody was told of it.
      }
    }
    return [...events.values()];
  }

  /** Runs add up over the years, and what lists show stands in the first lines of their files. */
  function readHead(runId: string) {
    const start = readStart(fileOf(runId), HEAD_BYTES);
    const end = start.indexOf(',\n  "events": ');
    const head = end < 0 ? readJson(fileOf(runId)) : JSON.parse(`${start.slice(0, end)}}`);
    return readRunHead(head, runId);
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

    /** Finished runs by their head, the others whole. */
    readAll(): (RunHead | AgentRunRecord)[] {
      const names = unlessDamaged(() => {
        mkdirSync(folder, { recursive: true });
        return readdirSync(folder).filter((name) => name.endsWith(SUFFIX));
      });
      return (names ?? []).flatMap((name) => {
        const runId = name.slice(0, -SUFFIX.length);
        const head = unlessDamaged(() => readHead(runId));
        if (!head || isFinishedRunStatus(head.status)) return head ?? [];
        return unlessDamaged(() => readWhole(runId)) ?? [];
      });
    },
  };
}

/** What can't be read hides nothing else. */
function unlessDamaged<Found>(read: () => Found) {
  try {
    return read();
  } catch (error) {
    console.error('[New Agent] failed to load persisted runs:', messageOf(error));
    return undefined;
  }
}
