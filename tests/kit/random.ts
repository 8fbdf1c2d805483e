import { createSeededRandom } from '../../src/workspace/toolbar/seeded-colors.ts';

export type Random = ReturnType<typeof createRandom>;

/** Creates random values, which are the same for the same seed. */
export function createRandom(seed: number) {
  const next = createSeededRandom(seed);
  return {
    chance: (share: number) => next() < share,
    between: (low: number, high: number) => low + next() * (high - low),
    pick: <One>(list: readonly One[]) => list[Math.floor(next() * list.length)] as One,
  };
}
