import { globSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import { createAgentEventBus } from '../event-bus.ts';
import { createWorkflowAgentStates } from '../state/workflow-agent-state.ts';
import { createRunStore } from './run-store.ts';

export type AgentStores = ReturnType<typeof openAgentStores>;

/** Opens the assistant's stored data, and the bus that reports its changes. */
export function openAgentStores(libraryDir: string, { NEW_AGENT_RUNS_DIR } = process.env) {
  const folder = NEW_AGENT_RUNS_DIR || join(libraryDir, 'new-agent-runs');
  const bus = createAgentEventBus();
  const runs = createRunStore({ folder, bus });
  const states = createWorkflowAgentStates({ folder: join(folder, 'workflow-state'), bus });
  return {
    bus,
    runs,
    states,
    /** Call this once this process is the only one that works on the library. */
    begin() {
      removeUnfinishedWrites(folder);
      states.recordHydratedRuns(runs.listRuns());
    },
    /** Writes all waiting changes. */
    close() {
      runs.close();
      states.close();
    },
  };
}

/** Deletes the unfinished files of killed processes. */
function removeUnfinishedWrites(folder: string) {
  try {
    for (const name of globSync('**/*.tmp', { cwd: folder })) rmSync(join(folder, name));
  } catch (error) {
    console.error('[New Agent] failed to remove unfinished writes:', messageOf(error));
  }
}
