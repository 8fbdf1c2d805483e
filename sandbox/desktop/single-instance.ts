import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

interface Launch {
  argv: string[];
  workingFolder: string;
  additionalData: unknown;
}

const SOCKET = 'instance.sock';
const ANSWER_TIME_MS = 30_000;
/**
 * How often to try, since instances that start and end at the same moment can disturb each other.
 */
const ATTEMPTS = 20;

/**
 * Makes this the only running instance, or returns nothing when another one runs. The first
 * instance listens on a socket in its data folder; a later one sends it its command line. A socket
 * that refuses the connection was left by a killed process.
 */
export function takeInstanceLock(
  folder: string,
  additionalData: unknown,
  onLaunch: (launch: Launch) => void,
) {
  const launch: Launch = { argv: process.argv, workingFolder: process.cwd(), additionalData };
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    mkdirSync(folder, { recursive: true });
    const server = listen(folder, onLaunch);
    if (server) return { release: () => release(server, folder) };
    const found = inodeOf(folder);
    if (found === undefined) continue;
    if (withShortPath(folder, (address) => deliver(address, launch))) return undefined;
    // Another process may have replaced the dead socket in the meantime.
    if (inodeOf(folder) === found) rmSync(join(folder, SOCKET), { force: true });
  }
  throw new Error(`No socket can be opened in ${folder}`);
}

/**
 * Starts listening, or returns nothing when the socket exists. `listen` binds it before it returns.
 */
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

/**
 * Calls `use` with a short path to the socket, through a link, as systems allow only about a
 * hundred characters.
 */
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
 * Sends the command line to the running instance and blocks until it answers, since Electron's
 * function returns its result at once. Only a refused connection counts as a dead instance; one
 * that is too busy to answer still uses the files.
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
