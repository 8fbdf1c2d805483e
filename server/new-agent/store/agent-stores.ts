import { globSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import { createAgentEventBus } from '../event-bus.ts';
import { createWorkflowAgentStates } from '../state/workflow-agent-state.ts';
import { createRunStore } from './run-store.ts';

export type AgentStores = ReturnType<typeof openAgentStores>;

/** All that the assistant remembers on this computer, and the bus that tells of its changes. */
export function openAgentStores(libraryDir: string, { NEW_AGENT_RUNS_DIR } = process.env) {
  const folder = NEW_AGENT_RUNS_DIR || join(libraryDir, 'new-agent-runs');
  const bus = createAgentEventBus();
  const runs = createRunStore({ folder, bus });
  const states = createWorkflowAgentStates({ folder: join(folder, 'workflow-state'), bus });
  return {
    bus,
    runs,
    states,
    /** Once this process is the one that serves the library. */
    begin() {
      removeUnfinishedWrites(folder);
      states.recordHydratedRuns(runs.listRuns());
    },
    /** Writes what may have waited until now. */
    close() {
      runs.close();
      states.close();
    },
  };
}

/** Left behind by processes that were killed while they wrote. */
function removeUnfinishedWrites(folder: string) {
  try {
    for (const name of globSync('**/*.tmp', { cwd: folder })) rmSync(join(folder, name));
  } catch (error) {
    console.error('[New Agent] failed to remove unfinished writes:', messageOf(error));
  }
}
