interface PromptImprovement {
  requestId: number;
  startedAt: number;
  /** Says what is being done; without it, the usual steps are told. */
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

/** The node's prompt is being rewritten: its card says so, and the queue waits for it. */
export function startPromptImprovement(nodeId: string, loadingText = '') {
  lastRequestId += 1;
  improvements.set(nodeId, { requestId: lastRequestId, startedAt: Date.now(), loadingText });
  failures.delete(nodeId);
  notify();
  return lastRequestId;
}

/** A late end of an older request leaves the newer one of the same node alone. */
export function finishPromptImprovement(nodeId: string, requestId: number, failure?: string) {
  if (!isCurrentPromptImprovement(nodeId, requestId)) return;
  improvements.delete(nodeId);
  if (failure) failures.set(nodeId, failure);
  notify();
}

export const isCurrentPromptImprovement = (nodeId: string, requestId: number) =>
  improvements.get(nodeId)?.requestId === requestId;

export const getPromptImprovement = (nodeId: string) => improvements.get(nodeId) ?? null;

/** Why the last one went wrong, until the next begins or the person writes on. */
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

export function forgetPromptImprovements() {
  if (improvements.size + failures.size === 0) return;
  improvements.clear();
  failures.clear();
  notify();
}
