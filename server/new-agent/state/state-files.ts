import { hash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import { DamagedFile, keepDamagedCopy, readJson, writeJson } from '../../utils/files.ts';
import { normalizeWorkflowAgentState } from './workflow-agent-state-form.ts';
import type { WorkflowAgentState } from './workflow-agent-state-types.ts';

const WRITE_CURSORS_AFTER_MS = 5000;

/** Reads and writes the assistant's knowledge of each canvas, in one file per canvas. Never throws. */
export function createStateFiles(folder: string) {
  /** Canvases whose file can't be read. It isn't overwritten until it can. */
  const unreadable = new Set<string>();
  /**
   * The last event that each stream has sent, by canvas and run, where it isn't in the file yet.
   */
  const cursors = new Map<string, Record<string, string>>();
  let cursorTimer: NodeJS.Timeout | undefined;

  const fileOf = (workflowId: string) => {
    const name = hash('sha256', workflowId || 'unknown').slice(0, 32);
    return join(folder, `${name}.json`);
  };

  function readFile(workflowId: string) {
    const path = fileOf(workflowId);
    try {
      return readJson(path);
    } catch (error) {
      if (!(error instanceof DamagedFile)) throw error;
      console.error(
        `[New Agent] failed to load workflow state: ${error.message}; it was kept as`,
        keepDamagedCopy(path),
      );
      rmSync(path);
      return undefined;
    }
  }

  function read(workflowId: string): WorkflowAgentState {
    let stored: unknown;
    try {
      stored = readFile(workflowId);
      unreadable.delete(workflowId);
    } catch (error) {
      unreadable.add(workflowId);
      console.error('[New Agent] failed to load workflow state:', messageOf(error));
    }
    const state = normalizeWorkflowAgentState(stored, workflowId);
    Object.assign(state.streamRecovery.lastReplayEventIds, cursors.get(workflowId));
    return state;
  }

  /** Returns the state as it was saved, or undefined when that has failed. */
  function write(state: WorkflowAgentState) {
    const { workflowId } = state;
    try {
      if (unreadable.has(workflowId)) throw new Error('What is stored could not be read');
      const updatedAt = new Date().toISOString();
      const saved = normalizeWorkflowAgentState({ ...state, updatedAt }, workflowId);
      writeJson(fileOf(workflowId), saved, { secret: true });
      cursors.delete(workflowId);
      return saved;
    } catch (error) {
      console.error('[New Agent] failed to persist workflow state:', messageOf(error));
      return undefined;
    }
  }

  /** Writes the last events that are still waiting. */
  function writeCursors() {
    clearTimeout(cursorTimer);
    cursorTimer = undefined;
    for (const workflowId of cursors.keys()) write(read(workflowId));
  }

  return {
    read,
    write,
    writeCursors,

    /**
     * Notes the last event of a stream. This happens for every event, so it is written with the next
     * change, or after some seconds.
     */
    noteCursor(workflowId: string, runId: string, eventId: string) {
      if (!workflowId || !runId || !eventId) return;
      cursors.set(workflowId, { ...cursors.get(workflowId), [runId]: eventId });
      cursorTimer ??= setTimeout(writeCursors, WRITE_CURSORS_AFTER_MS).unref();
    },
  };
}
