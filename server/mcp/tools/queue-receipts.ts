/*
 * Keeps a receipt file for each queue run that an agent started, and uses it to decide who may
 * follow that run. track writes the receipt after a run was accepted, and observe throws without
 * one for the same canvas, run and owner. The owner comes from the account and the clientId, so
 * both calls must give the same pair. The receipt also holds the accepted nodes, which observe
 * passes on as the nodes to expect.
 */
import { hash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import type { QueueRunStatus } from '../../new-agent/state/queue-run-status.ts';
import { readJson, writeFileAtomic } from '../../utils/files.ts';
import type { QueueObservationInput } from '../tool-inputs.ts';
import { mcpOwner } from './owner.ts';

/**
 * Stored as JSON. acceptedNodeCount equals the length of acceptedNodeIds, which holds no id twice.
 */
interface McpQueueReceipt {
  workflowId: string;
  queueRunId: string;
  owner: string;
  acceptedNodeCount: number;
  acceptedNodeIds: string[];
}

interface TrackedRun {
  workflowId?: string;
  queueRunId?: string;
  queuedNodeIds?: string[];
  clientId?: string;
  accountId?: string;
}

/** Lets an agent follow the queue runs that it started itself, and no others. */
export function createMcpQueueAccess(
  configDir: string,
  queue: QueueRunStatus,
  hasProject: (workflowId: string) => boolean,
) {
  // Hashing a JSON array keeps the parts apart: 'a' with 'bc' and 'ab' with 'c' give different
  // names. The hash also keeps slashes and dots in an id from affecting the path.
  const fileOf = (workflowId: string, queueRunId: string, owner: string) =>
    join(
      configDir,
      'mcp-queues',
      `${hash('sha256', JSON.stringify([workflowId, queueRunId, owner]))}.json`,
    );

  function read(path: string) {
    try {
      // An unreadable receipt must not pass for a missing one, or track would replace the node ids
      // known so far with only the new ones.
      return readJson(path) as McpQueueReceipt | undefined;
    } catch {
      throw new Failure('Queue receipt could not be read. Do not resubmit generation.');
    }
  }

  return {
    async track({ workflowId, queueRunId, queuedNodeIds = [], clientId, accountId }: TrackedRun) {
      if (!workflowId || !queueRunId || !Array.isArray(queuedNodeIds)) {
        throw new Failure('Queue acceptance did not include a valid receipt.');
      }
      const owner = mcpOwner(accountId, clientId);
      const path = fileOf(workflowId, queueRunId, owner);
      // A run can be reported more than once, so the nodes are merged: a, b saved and b, c
      // reported give a, b, c and a count of 3. Nothing is awaited between this read and the
      // write, so two calls in this process can't lose each other's nodes.
      const known = read(path)?.acceptedNodeIds ?? [];
      const acceptedNodeIds = [...new Set([...known, ...queuedNodeIds])];
      const receipt: McpQueueReceipt = {
        workflowId,
        queueRunId,
        owner,
        acceptedNodeCount: acceptedNodeIds.length,
        acceptedNodeIds,
      };
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
      writeFileAtomic(path, JSON.stringify(receipt), { secret: true });
      return { ok: true };
    },

    async observe(
      toolName: string,
      input: QueueObservationInput,
      accountId: string | undefined,
      signal: AbortSignal,
    ) {
      signal.throwIfAborted();
      const { workflowId, queueRunId, clientId, offset, limit, afterRevision, timeoutMs } = input;
      const owner = mcpOwner(accountId, clientId);
      const receipt = read(fileOf(workflowId, queueRunId, owner));
      // Without a receipt the left side is undefined, so a missing receipt and one of another
      // owner give the same error.
      if (receipt?.owner !== owner) {
        throw new Failure(
          'Queue receipt not found for this account and clientId. Reuse the original queue receipt; do not queue again.',
        );
      }
      // Comes after the receipt check, so a caller without a receipt doesn't learn whether the
      // project exists.
      if (!hasProject(workflowId)) {
        throw new Failure(
          'The project of this queue run was deleted in Morlavex. Do not wait any longer.',
        );
      }
      const { acceptedNodeCount, acceptedNodeIds: expectedNodeIds } = receipt;
      const page = { offset, limit, expectedNodeIds };
      const status =
        toolName === 'waitForQueueRun'
          ? await queue.waitForQueueRun(workflowId, queueRunId, {
              ...page,
              afterRevision,
              timeoutMs,
              signal,
            })
          : queue.getQueueRunStatus(workflowId, queueRunId, page);
      // The wait may have lasted long, so a request that was cancelled meanwhile ends as cancelled
      // and not with a status.
      signal.throwIfAborted();
      return { ok: true, acceptedNodeCount, ...status };
    },
  };
}
