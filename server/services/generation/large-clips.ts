import { statSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { limitConcurrency } from '../../../shared/limit-concurrency.ts';
import { generationCancelled } from '../../../shared/services/follow-task.ts';
import type { OrderWatch } from '../../../shared/services/provider-status.ts';
import { resolveLibraryFilePath } from '../library/library-paths.ts';
import type { SentRequest } from './node-run.ts';

/** From this size in bytes on, the clips of an order count as large. */
const LARGE = 50 * 1024 ** 2;

const oneAtATime = limitConcurrency(1);

function sizeOf(address: string) {
  const path = resolveLibraryFilePath(address);
  return path ? statSync(path).size : address.length;
}

/**
 * Waits until no other order holds large clips, since each needs several times its size in memory until the
 * service has it. Returns the function that lets the next order begin. Whoever cancels need not wait.
 */
export async function awaitTurnOfLargeClips(
  order: SentRequest,
  { onStatus, cancelSignal }: OrderWatch,
): Promise<() => void> {
  if (!('videoModel' in order)) return () => {};
  const { motionReferenceUrl = '', referenceVideos = [] } = order;
  const size = [motionReferenceUrl, ...referenceVideos].map(sizeOf).reduce((a, b) => a + b);
  if (size < LARGE) return () => {};
  const turn = new Promise<() => void>((begin) => oneAtATime(() => new Promise<void>(begin)));
  const isFree = await Promise.race([turn.then(() => true), setImmediate(false)]);
  if (isFree) return turn;
  const detail = 'Another large clip is being sent first';
  onStatus?.({ phase: 'queued', label: 'Waiting to send', detail });
  const cancelled = Promise.withResolvers<never>();
  const giveUp = () => {
    cancelled.reject(generationCancelled());
    turn.then((letNextBegin) => letNextBegin());
  };
  if (cancelSignal?.aborted) giveUp();
  cancelSignal?.addEventListener('abort', giveUp, { once: true });
  return Promise.race([turn, cancelled.promise]).finally(() =>
    cancelSignal?.removeEventListener('abort', giveUp),
  );
}
