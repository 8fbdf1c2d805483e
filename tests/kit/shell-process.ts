/*
 * Bridges lines on stdin to the message process, and its answers back to stdout. The message
 * process asks this one for the backend's address, which goes through `ensureBackendProcess`.
 * Services that need a window reject, and a few others do nothing or give fixed answers. The end
 * of stdin is the signal to stop: the loop finishes, both processes are ended, and then this one
 * exits.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { mayRepeat } from '../../shared/contracts/index.ts';
import { createBackendProcess } from '../../shell/backend-process.ts';
import { endProcesses } from '../../shell/end-processes.ts';
import { createMessageProcess } from '../../shell/message-process.ts';
import { spawnBackend } from '../../shell/server-commands.ts';

/**
 * Runs the shell's processes without its window. It reads requests as JSON lines `[id, name, payload]`,
 * and writes `[id, envelope]`, or `[id]` for interrupted ones. It also writes the pid of each process
 * that it starts. If it gets the address of a backend, it doesn't start one.
 */
const [userDataFolder = '', outsideAddress] = process.argv.slice(2);
const libraryDir = join(userDataFolder, 'library');
/**
 * Stdout carries nothing but these JSON lines, because the reader parses each of them. Other
 * output must go to stderr.
 */
const write = (line: unknown[]) => process.stdout.write(`${JSON.stringify(line)}\n`);

const capabilityToken = 'capability-of-the-test'.repeat(2);
const windowToken = 'window-of-the-test'.repeat(2);
const backend = createBackendProcess({
  outsideAddress,
  capabilityToken,
  spawnBackend() {
    const child = spawnBackend({
      isPackaged: false,
      applicationFolder: join(import.meta.dirname, '../..'),
      userDataFolder,
      libraryDir,
      capabilityToken,
      windowToken,
    });
    child.stdout?.pipe(process.stderr);
    // A name instead of a number in the first place tells the reader that this is a pid and not an
    // answer.
    write(['backend', child.pid]);
    return child;
  },
});

const nothing = async () => {};
const absent = async () => {
  throw new Error('There is no window');
};
const messages = createMessageProcess({
  spawnMessageProcess() {
    const program = join(import.meta.dirname, 'message-process.ts');
    // The child's own stdout is sent to stderr, to keep it out of the JSON lines.
    const child = spawn(process.execPath, [program, libraryDir, userDataFolder], {
      stdio: ['ignore', process.stderr, 'pipe', 'overlapped'],
    });
    write(['messages', child.pid]);
    return child;
  },
  services: {
    showOpenDialog: absent,
    showSaveDialog: absent,
    openOutside: absent,
    readClipboard: absent,
    writeClipboard: absent,
    microphoneAccess: absent,
    askForMicrophone: absent,
    updateState: absent,
    checkForUpdates: absent,
    installUpdate: absent,
    traceStartup: nothing,
    backendAddress: async () => ({ baseUrl: await backend.ensureBackendProcess(), windowToken }),
    handOverCredentials: outsideAddress ? nothing : backend.handOverCredentials,
    clearCredentials: backend.clearCredentials,
    backendCapability: async () => ({ token: '' }),
    pushToPage: async () => ({ isDelivered: false }),
  },
});

// Requests aren't awaited here, so a slow one doesn't hold up the next. Answers can therefore come
// in another order, and only the id links them to their requests.
for await (const line of createInterface({ input: process.stdin })) {
  const [id, name, payload] = JSON.parse(line);
  messages
    .request(name, new TextEncoder().encode(JSON.stringify(payload)), mayRepeat(name, payload))
    .then(
      (answer) => write([id, JSON.parse(new TextDecoder().decode(answer))]),
      () => write([id]),
    );
}
await endProcesses(messages, backend);
process.exit();
