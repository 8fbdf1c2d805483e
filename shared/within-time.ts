import { pause } from './pause.ts';

/** The result of the work, or undefined if it takes longer than that. The work then goes on. */
export async function withinTime<Result>(ms: number, work: Promise<Result>) {
  const over = new AbortController();
  try {
    return await Promise.race([work, pause(ms, over.signal).then(() => undefined)]);
  } finally {
    over.abort();
  }
}
