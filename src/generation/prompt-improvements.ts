interface PromptImprovement {
  requestId: number;
  startedAt: number;
  loadingText: string;
}

const improvements = new Map<string, PromptImprovement>();
const listeners = new Set<() => void>();
let lastRequestId = 0;
let version = 0;

function notify() {
  version += 1;
  for (const listener of [...listeners]) listener();
}

/** The node's prompt is being rewritten: its card says so, and the queue waits for it. */
export function startPromptImprovement(nodeId: string, loadingText: string) {
  lastRequestId += 1;
  improvements.set(nodeId, { requestId: lastRequestId, startedAt: Date.now(), loadingText });
  notify();
  return lastRequestId;
}

/** A late end of an older request leaves the newer one of the same node alone. */
export function finishPromptImprovement(nodeId: string, requestId: number) {
  if (!isCurrentPromptImprovement(nodeId, requestId)) return;
  improvements.delete(nodeId);
  notify();
}

export const isCurrentPromptImprovement = (nodeId: string, requestId: number) =>
  improvements.get(nodeId)?.requestId === requestId;

export const getPromptImprovement = (nodeId: string) => improvements.get(nodeId) ?? null;

export const getPromptImprovementVersion = () => version;

export function subscribePromptImprovements(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

export function forgetPromptImprovements() {
  if (improvements.size === 0) return;
  improvements.clear();
  notify();
}
