import { type AssistantStorage, keptList } from './kept-list.ts';

/** Runs that the person has stopped, until the backend knows: also when the window closes before. */
export function createStoppedRuns(
  storage: AssistantStorage,
  /** False when the backend could not be reached. */
  cancel: (runId: string) => Promise<boolean>,
) {
  const list = keptList<string>(storage, 'morlavex.assistant.stopped-runs.v1');
  const untold = new Set(list.read());

  async function tell(runId: string) {
    if (!(await cancel(runId))) return;
    untold.delete(runId);
    list.write(untold);
  }

  for (const runId of untold) void tell(runId);
  return {
    stop(runId: string) {
      untold.add(runId);
      list.write(untold);
      void tell(runId);
    },
    /** To be awaited before the run is read. */
    async settle(runId: string) {
      if (untold.has(runId)) await tell(runId);
    },
  };
}
