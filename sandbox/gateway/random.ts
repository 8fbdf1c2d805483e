/*
 * Hashes the seed text into a 32-bit state that each draw advances, so a value depends on how many
 * draws came before it. next() stays below 1, which keeps pick inside a list that isn't empty.
 */
import { createHash } from 'node:crypto';

export type Random = ReturnType<typeof createRandom>;

/** Creates random values, which are the same for the same seed. */
export function createRandom(seed: string) {
  let state = createHash('sha256').update(seed).digest().readUInt32LE();
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    chance: (share: number) => next() < share,
    between: (low: number, high: number) => low + next() * (high - low),
    pick: <One>(list: readonly One[]) => list[Math.floor(next() * list.length)] as One,
  };
}
