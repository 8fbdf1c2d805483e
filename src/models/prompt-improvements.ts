interface PromptImprovement {
  requestId: number;
  startedAt: number;
  /** The text on the card during the improvement. If empty, the usual steps are shown. */
  loadingText: string;
}

const improvements = new Map<string, PromptImprovement>();
const failures = new Map<string, string>();
const listeners = new Set<() => void>();
let lastRequestId = 0;
let version = 0;

function notify() {
  version += 1;
  for (const listener of [...listeners]) listener();
}

/** Marks the node's prompt as being improved. Its card shows that, and the queue waits for the end. */
export function startPromptImprovement(nodeId: string, loadingText = '') {
  lastRequestId += 1;
  improvements.set(nodeId, { requestId: lastRequestId, startedAt: Date.now(), loadingText });
  failures.delete(nodeId);
  notify();
  return lastRequestId;
}

/** Ends an improvement, unless a newer one of the same node has replaced it. */
export function finishPromptImprovement(nodeId: string, requestId: number, failure?: string) {
  if (!isCurrentPromptImprovement(nodeId, requestId)) return;
  improvements.delete(nodeId);
  if (failure) failures.set(nodeId, failure);
  notify();
}

export const isCurrentPromptImprovement = (nodeId: string, requestId: number) =>
  improvements.get(nodeId)?.requestId === requestId;

export const getPromptImprovement = (nodeId: string) => improvements.get(nodeId) ?? null;

/** The error of the last improvement, until the next one starts or the person edits the prompt. */
export const getPromptImprovementFailure = (nodeId: string) => failures.get(nodeId);

export function forgetPromptImprovementFailure(nodeId: string) {
  if (failures.delete(nodeId)) notify();
}

export const getPromptImprovementVersion = () => version;

export function subscribePromptImprovements(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/**
 * Improvements that are still running stay. Whoever comes back to their project before their end must not
 * order the old words.
 */
export function forgetPromptImprovementFailures() {
  if (failures.size === 0) return;
  failures.clear();
  notify();
}
