import { expect, test, vi } from 'vitest';

/** Opens a tab with this id in its session storage, and answers its own id. */
async function openTab(known: string | null) {
  vi.resetModules();
  vi.stubGlobal('sessionStorage', { getItem: () => known, setItem() {} });
  const { tab, tabIsKnown } = await import('./tab.ts');
  await tabIsKnown;
  return tab.id;
}

test('a duplicated tab gets its own id, even if the browser has refused the first one its lock', async () => {
  vi.spyOn(navigator.locks, 'request').mockRejectedValueOnce(new Error('Not now'));
  const first = await openTab(null);
  const second = await openTab(first);
  expect([first, second]).toEqual([expect.stringMatching(/./), expect.stringMatching(/./)]);
  expect(second).not.toBe(first);
});
