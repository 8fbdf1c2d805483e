import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';
import { createAccountStore } from '../backend/kept-for-account.ts';

/** The latest status from the backend for each running generation, by node id. */
const useStatuses = createAccountStore<Record<string, GenerationStatusResponse | undefined>>(
  () => ({}),
);

export const useLiveStatus = (nodeId: string) => useStatuses((statuses) => statuses[nodeId]);

export function setLiveStatus(nodeId: string, status: GenerationStatusResponse | undefined) {
  if (useStatuses.getState()[nodeId] !== status) useStatuses.setState({ [nodeId]: status });
}

/** Removes the statuses of all other nodes. */
export function keepLiveStatuses(nodeIds: ReadonlySet<string>) {
  const kept = Object.entries(useStatuses.getState()).filter(([id]) => nodeIds.has(id));
  useStatuses.setState(Object.fromEntries(kept), true);
}
