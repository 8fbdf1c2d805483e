import { statSync } from 'node:fs';
import { limitConcurrency } from '../../../shared/limit-concurrency.ts';
import { resolveLibraryFilePath } from '../library/library-paths.ts';
import type { SentRequest } from './run.ts';

/** From this size in bytes on, the clips of an order count as large. */
const LARGE = 50 * 1024 ** 2;

const oneAtATime = limitConcurrency(1);

function sizeOf(address: string) {
  const path = resolveLibraryFilePath(address);
  return path ? statSync(path).size : address.length;
}

/**
 * Waits until no other order holds large clips, since each needs several times its size in memory until the
 * service has it. Returns the function that lets the next order begin.
 */
export async function awaitTurnOfLargeClips(order: SentRequest): Promise<() => void> {
  if (!('videoModel' in order)) return () => {};
  const { motionReferenceUrl = '', referenceVideos = [] } = order;
  const size = [motionReferenceUrl, ...referenceVideos].map(sizeOf).reduce((a, b) => a + b);
  if (size < LARGE) return () => {};
  return new Promise((begin) => oneAtATime(() => new Promise<void>(begin)));
}
