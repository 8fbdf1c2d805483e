import { expect, test, vi } from 'vitest';
import { storageOf } from '../../../tests/kit/several-pages.ts';

const stored = new Map<string, string>();
vi.stubGlobal(
  'localStorage',
  storageOf(() => stored),
);

/** Loads the modules again, as another tab does. The storage and the locks stay the same. */
async function openTab() {
  vi.resetModules();
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {} });
  await (await import('./tab.ts')).tabIsKnown;
  return import('./queues.ts');
}

const job = (jobId: string, nodeId: string, updatedAt: string, status = 'queued') => ({
  jobId,
  nodeId,
  status,
  updatedAt,
});
const textOf = (...queue: object[]) => JSON.stringify({ queue });
const idsIn = (queue: string | null) =>
  JSON.parse(queue ?? '{"queue":[]}').queue.map(({ jobId }: { jobId: string }) => jobId);

test('a tab takes over the orders that another has left, but none that are under way or replaced', async () => {
  const [first, second] = [await openTab(), await openTab()];
  expect(await first.openQueue('film')).toBeNull();
  first.storeQueue('film', textOf(job('a', 'fox', '1'), job('b', 'owl', '1')));
  expect(await second.openQueue('film')).toBeNull();
  second.storeQueue('film', textOf(job('c', 'fox', '2', 'done')));
  expect(idsIn(second.readQueue('film')).toSorted()).toEqual(['a', 'b', 'c']);
  expect(await second.countWaiting('film')).toBe(0);

  first.holdQueue(undefined);
  await expect.poll(() => second.countWaiting('film')).toBe(2);
  second.holdQueue('another film');
  await expect.poll(async () => idsIn(await second.openQueue('film'))).toEqual(['c', 'b']);
  expect(idsIn(await first.openQueue('film'))).toEqual([]);
});

test('an open project gets what a closed tab has left, but not from one that is only loaded again', async () => {
  const [open, other] = [await openTab(), await openTab()];
  const added: string[] = [];
  const look = () => open.takeLeftQueues('play', async (queue) => added.push(...idsIn(queue)) > 0);
  await open.openQueue('play');
  await other.openQueue('play');
  other.storeQueue('play', textOf(job('a', 'fox', '1')));
  await look();
  other.holdQueue(undefined);
  await expect.poll(() => open.countWaiting('play')).toBe(1);
  await look();
  expect(idsIn(await other.openQueue('play'))).toEqual(['a']);
  await look();
  expect(added).toEqual([]);

  other.holdQueue(undefined);
  await expect.poll(() => open.countWaiting('play')).toBe(1);
  await look();
  await look();
  await look();
  expect(added).toEqual(['a']);
  expect(idsIn(await other.openQueue('play'))).toEqual([]);
});

test('a full storage forgets what is finished, but nothing that is open, unfinished or may still come', async () => {
  stored.clear();
  const [other, open] = [await openTab(), await openTab()];
  const projects = {
    open: [job('a', 'fox', '1', 'done')],
    waiting: [job('b', 'fox', '1'), job('c', 'owl', '1', 'done')],
    late: [{ ...job('d', 'fox', '1', 'cancelled'), mayStillCome: true }],
    finished: [job('e', 'fox', '1', 'done'), job('f', 'owl', '1', 'failed')],
  };
  for (const [project, jobs] of Object.entries(projects)) {
    await other.openQueue(project);
    other.storeQueue(project, textOf(...jobs));
    other.holdQueue(undefined);
  }
  await expect.poll(() => open.countWaiting('waiting')).toBe(1);
  await open.openQueue('open');
  const { size } = stored;
  const add = stored.set.bind(stored);
  vi.spyOn(stored, 'set').mockImplementation((key, text) => {
    if (stored.size >= size && !stored.has(key)) throw new DOMException('', 'QuotaExceededError');
    return add(key, text);
  });
  const { storeInBrowser } = await import('./page-storage.ts');
  storeInBrowser('draft', 'New words');
  expect(stored.get('draft')).toBe('New words');
  const left = Object.keys(projects).filter((project) => open.readQueue(project));
  expect(left).toEqual(['open', 'waiting', 'late']);
  expect(() => storeInBrowser('another', 'one')).toThrow('no room left');
});
