/*
 * Tests the call log through its public functions: what a call leaves in the entries and in the
 * storage, how a failure passes through, how the log is kept short and when listeners are called.
 * The tests share one map in place of `localStorage` and one list of entries in memory, so each
 * starts by emptying the log.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../../shared/failure.ts';

const stored = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => stored.set(key, text),
});
/**
 * A dynamic import runs after the stub above. A static one would be hoisted and load the modules
 * before `localStorage` is replaced.
 */
const { appendApiLogEntry } = await import('./entries.ts');
const { clearApiLog, getApiLogEntries, logIpcCall, removeApiLogEntries, subscribeApiLog } =
  await import('./index.ts');

// Resets the list in memory together with the stored text. Emptying just the map would leave the
// old entries, because the log reads the storage only once.
beforeEach(clearApiLog);

const entry = (fields = {}) => ({
  id: '1',
  timestamp: '2026-12-30T10:00:00.000Z',
  operation: 'Image Generation',
  method: 'IPC',
  url: 'ipc://image-generation',
  status: 200,
  ok: true,
  durationMs: 12,
  outcome: 'Passed' as const,
  ...fields,
});

test('a call is kept with what it asked, answered and cost, and without secrets or media', async () => {
  const request = {
    videoModel: 'veo-3.1',
    duration: 8,
    nodeId: 'clip',
    generateAudio: false,
    lastFrameBase64: 'data:image/png;base64,AAAA',
    apiKey: 'sk-1',
    nested: { Authorization: 'Bearer abc.def', note: 'token=abc, Bearer abc.def' },
  };
  await logIpcCall('Video Generation', 'video-generation', request, async () => ({
    status: 'PENDING',
    detail: 'On its way',
  }));
  const [logged] = getApiLogEntries();
  // The filled last frame makes it "Frame to Video", `PENDING` becomes 202, and 8 seconds at 0.4
  // dollars cost 3.2.
  expect(logged).toMatchObject({
    url: 'ipc://video-generation',
    type: 'Frame to Video',
    status: 202,
    outcome: 'Pending',
    comment: 'On its way',
    model: 'veo-3.1',
    providerId: 'google',
    nodeId: 'clip',
    estimatedCostUsd: 3.2,
    settings: { Duration: '8s', Audio: 'Off' },
  });
  expect(JSON.parse(logged!.requestPayload!)).toMatchObject({
    lastFrameBase64: '[media omitted: 25 chars]',
    apiKey: '[redacted]',
    nested: { Authorization: '[redacted]', note: 'token=[redacted], Bearer [redacted]' },
  });
  // Searches all that was stored, so a secret would also be found outside the payload.
  expect(JSON.stringify([...stored])).not.toMatch(/AAAA|sk-1|abc/);
});

test('a failure is kept and reaches its caller', async () => {
  const failure = new Failure('No credit left');
  const call = logIpcCall('Image Generation', 'image-generation', {}, () =>
    Promise.reject(failure),
  );
  await expect(call).rejects.toBe(failure);
  expect(getApiLogEntries()[0]).toMatchObject({
    status: 500,
    ok: false,
    outcome: 'Failed',
    error: 'No credit left',
  });
});

test('the newest stand first, as many as there is room for', () => {
  // Adds the ids 0 to 500, one more than there is room for, so 0 drops out.
  for (let i = 0; i < 501; i += 1) appendApiLogEntry(entry({ id: `${i}` }));
  expect(getApiLogEntries()).toHaveLength(500);
  expect(getApiLogEntries()[0]?.id).toBe('500');
  const long = 'word '.repeat(2_400);
  // Each comment has 5 * 2,400 = 12,000 characters, just short enough to stay uncut. Even 84 of
  // them exceed a million, so here the length limits the log before the count does.
  for (let i = 0; i < 100; i += 1) appendApiLogEntry(entry({ id: `long ${i}`, comment: long }));
  expect(getApiLogEntries().length).toBeLessThan(100);
  expect([...stored.values()][0]!.length).toBeLessThan(1_000_001);
});

test('listeners hear of each change until they leave', () => {
  const heard: number[] = [];
  const leave = subscribeApiLog((entries) => heard.push(entries.length));
  appendApiLogEntry(entry());
  appendApiLogEntry(entry({ id: '2' }));
  removeApiLogEntries(['1']);
  leave();
  clearApiLog();
  // 0 comes from subscribing, 1 and 2 from the added entries and 1 from the removal. The last
  // clearing comes after leaving and isn't heard.
  expect(heard).toEqual([0, 1, 2, 1]);
});
