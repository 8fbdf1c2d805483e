/*
 * Fills a stubbed `localStorage` with the queues of three projects, then lets it refuse new keys,
 * to see which queue is given up for another text.
 */
import { expect, test, vi } from 'vitest';
import { storageOf } from '../../../tests/kit/several-pages.ts';
import { storeInBrowser } from './page-storage.ts';
import { countWaiting, readQueue, storeQueue } from './queues.ts';

const stored = new Map<string, string>();
vi.stubGlobal(
  'localStorage',
  storageOf(() => stored),
);

test('a full storage forgets what is finished, but nothing that is unfinished or may still come', () => {
  const projects = {
    waiting: [{ status: 'queued' }, { status: 'queued', held: true }, { status: 'done' }],
    late: [{ status: 'cancelled', mayStillCome: true }],
    finished: [{ status: 'done' }, { status: 'failed' }],
  };
  for (const [project, queue] of Object.entries(projects)) {
    storeQueue(project, JSON.stringify({ queue }));
  }
  expect(countWaiting('waiting')).toBe(1);
  const { size } = stored;
  // Bound before the spy replaces `set`, so the mock reaches the real method instead of calling
  // itself.
  const add = stored.set.bind(stored);
  vi.spyOn(stored, 'set').mockImplementation((key, text) => {
    if (stored.size >= size && !stored.has(key)) throw new DOMException('', 'QuotaExceededError');
    return add(key, text);
  });
  storeInBrowser('draft', 'New words');
  expect(stored.get('draft')).toBe('New words');
  // A removed queue reads as null, so the filter drops its project.
  expect(Object.keys(projects).filter(readQueue)).toEqual(['waiting', 'late']);
  // Removing `finished` made one place, which `draft` took, so another new key finds nothing left
  // to remove.
  expect(() => storeInBrowser('another', 'one')).toThrow('no room left');
});
