/*
 * Plays a media history that grows while it is being paged, with the backend call replaced by
 * slices of one shared list.
 */
import { expect, test, vi } from 'vitest';
import { loadMoreHistory, openHistoryTab, useHistoryPages } from './history-pages.ts';

/**
 * The mock is hoisted above the imports, so the list it reads must be hoisted too.
 */
const stored = vi.hoisted(() => ({ ids: [] as string[] }));

vi.mock('../../backend/shell.ts', () => ({
  callShell: async (_name: string, { limit, offset }: { limit: number; offset: number }) => ({
    assets: stored.ids.slice(offset, offset + limit).map((id) => ({ id })),
    total: stored.ids.length,
    hasMore: offset + limit < stored.ids.length,
  }),
}));

const makePictures = (name: string, count: number) =>
  Array.from({ length: count }, (_, place) => `${name} ${place}`);

test('the history goes on to its end, however many pictures are made meanwhile', async () => {
  const old = makePictures('old', 40);
  stored.ids = old;
  openHistoryTab('images');
  const { getState } = useHistoryPages;
  await expect.poll(() => getState().items.length).toBe(18);
  // Now offset 18 returns the 18 known old pictures, so the loader has to go on to offset 36 to
  // find old 18 to 35.
  stored.ids = [...makePictures('new', 18), ...old];
  while (getState().hasMore) {
    loadMoreHistory();
    await expect.poll(() => getState().loading).toBeUndefined();
  }
  expect(getState().items.map(({ id }) => id)).toEqual(old);
});
