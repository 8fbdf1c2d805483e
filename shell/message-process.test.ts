/*
 * Tests with real Node processes how createMessageProcess replaces a child that crashes or hangs.
 * Each child runs the inline program, which opens the project's own channel and answers with its
 * start number and session, so an answer shows which process gave it and what that process knows.
 * Every test gets a fresh list of children and a fresh message process, which is stopped
 * afterwards.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMessageProcess } from './message-process.ts';

/**
 * Answers with the session and the number of starts. "crash" ends the process and "hang" blocks it.
 */
const program = `
  import { Socket } from 'node:net';
  import { openChannel } from ${JSON.stringify(new URL('../server/ipc/channel.ts', import.meta.url).href)};
  let session;
  const { other } = openChannel(new Socket({ fd: 3 }), {
    async resume(held) { session = held; },
    async ping() {},
    async finish() {},
    async request({ name }) {
      if (name === 'sign-in') await other.holdSession(session = { cloudBaseUrl: 'https://cloud' });
      if (name === 'crash' && process.argv[1] === '1') process.exit(1);
      if (name === 'hang') while (true);
      return { bytes: Buffer.from(JSON.stringify([process.argv[1], session])) };
    },
  });
`;

let started: ChildProcess[];
let messages: ReturnType<typeof createMessageProcess>;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  started = [];
  messages = createMessageProcess({
    services: {} as never,
    spawnMessageProcess() {
      // With --eval there is no script path, so the child finds this number in process.argv[1].
      // Only number 1 obeys "crash", which lets the repeated request succeed in number 2.
      const number = String(started.length + 1);
      const args = ['--input-type=module', '--eval', program, number];
      // The fourth entry is file descriptor 3 in the child and child.stdio[3] here, the two ends
      // that the channel is opened on.
      const child = spawn(process.execPath, args, { stdio: ['ignore', 'inherit', 'pipe', 'pipe'] });
      started.push(child);
      return child;
    },
  });
});
afterEach(async () => {
  await messages.stop();
  vi.restoreAllMocks();
});

const ask = async (name: string, mayRepeat = false) =>
  JSON.parse(`${Buffer.from(await messages.request(name, new Uint8Array([1]), mayRepeat))}`);

test('after a crash the next process knows the session, and answers what may be done twice', async () => {
  expect(await ask('sign-in')).toEqual(['1', { cloudBaseUrl: 'https://cloud' }]);
  expect(await ask('crash', true)).toEqual(['2', { cloudBaseUrl: 'https://cloud' }]);
  expect(started).toHaveLength(2);
});

test('what may not be done twice is left to the person', async () => {
  await expect(ask('crash')).rejects.toThrow('Morlavex was interrupted. Try again.');
  // Nobody has signed in during this test, so the second process is resumed with the empty session
  // that the shell starts with.
  expect(await ask('next')).toEqual(['2', {}]);
});

test('a process that hangs is replaced', async () => {
  // Only intervals are faked, before the first process starts, so that its ping timer is under the
  // test's control while pipes and process events go on in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    await ask('first');
    const answer = ask('hang');
    // The expectation is attached before the time moves on, so that the rejection never goes
    // unhandled.
    const lost = expect(answer).rejects.toThrow('interrupted');
    // Pings go out every 10 seconds and the fourth silence in a row kills the process, which
    // happens at 40 seconds.
    await vi.advanceTimersByTimeAsync(50_000);
    await lost;
    expect(await ask('next')).toEqual(['2', {}]);
  } finally {
    vi.useRealTimers();
  }
});
