import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

export interface Launch {
  argv: string[];
  workingFolder: string;
}

const SOCKET = 'instance.sock';
const ANSWER_TIME_MS = 30_000;
/** Instances that start and end at the same moment may get in each other's way a few times. */
const ATTEMPTS = 20;

/**
 * The first instance listens on a socket in its data folder; a later one finds it listening, hands
 * over its command line and gets no lock. A socket that refuses was left by a killed process.
 */
export function takeInstanceLock(folder: string, onLaunch: (launch: Launch) => void) {
  const launch: Launch = { argv: process.argv, workingFolder: process.cwd() };
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    mkdirSync(folder, { recursive: true });
    const server = listen(folder, onLaunch);
    if (server) return { release: () => release(server, folder) };
    const found = inodeOf(folder);
    if (found === undefined) continue;
    if (withShortPath(folder, (address) => deliver(address, launch))) return undefined;
    // Another process may have taken the place of the dead one meanwhile.
    if (inodeOf(folder) === found) rmSync(join(folder, SOCKET), { force: true });
  }
  throw new Error(`No socket can be opened in ${folder}`);
}

/** `listen` binds before it returns; only its events come later. */
function listen(folder: string, onLaunch: (launch: Launch) => void): Server | undefined {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('data', (chunk) => {
      text += chunk;
    });
    socket.on('end', () => {
      socket.end('taken');
      onLaunch(JSON.parse(text));
    });
    socket.on('error', () => {});
  });
  server.on('error', () => {});
  withShortPath(folder, (address) => server.listen(address));
  if (!server.listening) return undefined;
  if (process.platform !== 'win32') chmodSync(join(folder, SOCKET), 0o600);
  server.unref();
  return server;
}

function release(server: Server, folder: string) {
  server.close();
  rmSync(join(folder, SOCKET), { force: true });
}

function inodeOf(folder: string) {
  if (process.platform === 'win32') return 0;
  return statSync(join(folder, SOCKET), { throwIfNoEntry: false })?.ino;
}

/** Systems allow about a hundred characters for a socket's path, so it is reached through a link. */
function withShortPath<Result>(folder: string, use: (address: string) => Result): Result {
  if (process.platform === 'win32') {
    return use(`\\\\.\\pipe\\${join(folder, SOCKET).replaceAll(/[\\/:]/g, '-')}`);
  }
  const shortcut = mkdtempSync(join(tmpdir(), 'mx-'));
  try {
    symlinkSync(folder, join(shortcut, 'd'));
    return use(join(shortcut, 'd', SOCKET));
  } finally {
    rmSync(shortcut, { recursive: true });
  }
}

/**
 * Waits for the other instance's answer, since the caller expects its lock or refusal at once. One
 * that is too busy to answer lives all the same: two at once would work on the same files.
 */
function deliver(address: string, launch: Launch) {
  const answer = new Int32Array(new SharedArrayBuffer(4));
  const worker = new Worker(new URL('./deliver-launch.ts', import.meta.url), {
    workerData: { address, launch, answer },
    execArgv: [],
  });
  worker.unref();
  Atomics.wait(answer, 0, 0, ANSWER_TIME_MS);
  return answer[0] !== 2;
}
