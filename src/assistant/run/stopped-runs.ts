import { type AssistantStorage, storedList } from './stored-list.ts';

/**
 * Remembers the runs that the person has stopped until the backend has received it, even if the window
 * closes before.
 */
export function createStoppedRuns(
  storage: AssistantStorage,
  /** Answers false when the backend could not be reached. */
  cancel: (runId: string) => Promise<boolean>,
) {
  const list = storedList<string>(storage, 'morlavex.assistant.stopped-runs.v1');
  const unsentIds = new Set(list.read());

  async function tell(runId: string) {
    if (!(await cancel(runId))) return;
    unsentIds.delete(runId);
    list.write(unsentIds);
  }

  for (const runId of unsentIds) void tell(runId);
  return {
    stop(runId: string) {
      unsentIds.add(runId);
      list.write(unsentIds);
      void tell(runId);
    },
    /** Has to be awaited before the run is loaded. */
    async settle(runId: string) {
      if (unsentIds.has(runId)) await tell(runId);
    },
  };
}
