import type { QueueJob } from '../queue-job.ts';

/**
 * The queued jobs that need a result of these nodes, directly or through others, and can't run
 * without it.
 */
export function findDependents(nodeIds: ReadonlySet<string>, jobs: readonly QueueJob[]) {
  const waiting = jobs.filter((job) => job.status === 'queued' && job.dependencies.length > 0);
  const children = new Map<string, string[]>();
  for (const { nodeId, dependencies } of waiting) {
    for (const id of dependencies) children.set(id, [...(children.get(id) ?? []), nodeId]);
  }
  const found = new Set(nodeIds);
  // A Set also visits what is added during the loop, so this follows every chain once.
  for (const id of found) for (const child of children.get(id) ?? []) found.add(child);
  return waiting.filter(
    ({ nodeId, failurePolicy }) =>
      found.has(nodeId) && !nodeIds.has(nodeId) && failurePolicy === 'halt_dependents',
  );
}
