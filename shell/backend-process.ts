import type { ChildProcess } from 'node:child_process';
import type { ManagedProviderBootstrap } from '../server/services/providers/managed-account/account-keys.ts';
import { messageOf } from '../shared/failure.ts';
import { createSupervisor, onLine } from './supervisor.ts';

export const BACKEND_START_TIMEOUT_MS = 25_000;
const CREDENTIALS_TIMEOUT_MS = 10_000;
const READY_LINE = /Backend server running on http:\/\/localhost:(\d+)/;
const REASON_LINE = /^\[Startup\] (The backend cannot start\. .+)/;

interface BackendProcessOptions {
  /** Starts the backend process with its standard input, output and error connected as pipes. */
  spawnBackend(): ChildProcess;
  /** The secret token with which the shell may call the backend's internal routes. */
  capabilityToken: string;
  /** The address of a backend that a developer runs by hand. With it, none is started here. */
  outsideAddress?: string;
  /** Called with each message that the backend wants the user to read. */
  onNotice?(text: string): void;
}

/** Keeps the backend running and hands it the managed credentials. */
export function createBackendProcess({
  spawnBackend,
  capabilityToken,
  outsideAddress,
  onNotice,
}: BackendProcessOptions) {
  let address = outsideAddress;
  let bootstrap: ManagedProviderBootstrap | undefined;
  let lastSent = Promise.resolve();

  const backend = createSupervisor({
    name: 'Backend',
    spawn: spawnBackend,
    onNotice,
    async becomeReady(child) {
      const baseUrl = await readyAddress(child);
      address = baseUrl;
      child.once('exit', () => {
        if (address === baseUrl) address = undefined;
      });
      await inTurn(syncManagedProviderToBackend).catch((error) => {
        console.error('[Backend] credential handoff failed:', messageOf(error));
      });
      return baseUrl;
    },
  });

  /** The backend's base URL. Starts the backend when it does not run. */
  const ensureBackendProcess = () =>
    outsideAddress ? Promise.resolve(outsideAddress) : backend.ensure();

  const callInternalRoute = (
    baseUrl: string,
    path: string,
    method: 'GET' | 'POST' | 'DELETE',
    { body, signal }: { body?: unknown; signal?: AbortSignal } = {},
  ) =>
    fetch(`${baseUrl}/api/internal/${path}`, {
      method,
      headers: {
        'X-Morlavex-Backend-Capability': capabilityToken,
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
      },
      body: JSON.stringify(body),
      signal,
    });

  /**
   * Hand-offs and clears go one after the other. Overtaken by an older hand-off, a clear would leave
   * the keys in the backend after the sign-out.
   */
  function inTurn(send: () => Promise<void>) {
    lastSent = lastSent.then(send, send);
    return lastSent;
  }

  async function syncManagedProviderToBackend() {
    if (!address || !bootstrap) return;
    const { ok, status } = await callInternalRoute(address, 'managed-provider/bootstrap', 'POST', {
      body: bootstrap,
      signal: AbortSignal.timeout(CREDENTIALS_TIMEOUT_MS),
    });
    if (!ok) throw new Error(`Embedded backend credential handoff failed (${status})`);
  }

  async function clearManagedProviderFromBackend() {
    if (!address) return;
    const { ok, status } = await callInternalRoute(
      address,
      'managed-provider/bootstrap',
      'DELETE',
      { signal: AbortSignal.timeout(CREDENTIALS_TIMEOUT_MS) },
    );
    if (!ok && status !== 404) {
      throw new Error(`Embedded backend credential clear failed (${status})`);
    }
  }

  return {
    ensureBackendProcess,

    /** Keeps the credentials here too, so that a restarted backend gets them without the window. */
    async handOverCredentials(given: ManagedProviderBootstrap) {
      bootstrap = given;
      await ensureBackendProcess();
      await inTurn(syncManagedProviderToBackend);
    },

    async clearCredentials() {
      bootstrap = undefined;
      await inTurn(clearManagedProviderFromBackend);
    },

    /** The number of generations in the backend that would be lost if it ended now. */
    async countUnrecoverable(): Promise<number> {
      if (!address) return 0;
      const response = await callInternalRoute(address, 'generation-jobs/without-task', 'GET');
      return ((await response.json()) as { count: number }).count;
    },

    /** Runs a tool in the backend. A refusal that says why is an answer too. */
    async callMcpTool(payload: unknown, signal?: AbortSignal): Promise<unknown> {
      const baseUrl = await ensureBackendProcess();
      const response = await callInternalRoute(baseUrl, 'mcp/tool', 'POST', {
        body: payload,
        signal,
      });
      const answer = (await response.json()) as { error?: unknown } | null;
      if (!response.ok && !answer?.error) throw new Error('MCP backend request failed');
      return answer;
    },

    /**
     * Closes the backend's standard input. It then writes what is still in memory, which a signal
     * would prevent.
     */
    stop: () => backend.stop((child) => child.stdin?.end()),
  };
}

/** Waits for the line in which the backend says where it listens. */
function readyAddress(child: ChildProcess) {
  return new Promise<string>((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(new Error(`Embedded backend startup timed out after ${BACKEND_START_TIMEOUT_MS}ms`));
      child.kill();
    }, BACKEND_START_TIMEOUT_MS);

    // The listener stays after the ready line: an output pipe that nobody reads fills up and blocks
    // the backend.
    onLine(child.stdout, (line) => {
      const port = READY_LINE.exec(line)?.[1];
      if (!port) return;
      clearTimeout(timer);
      resolve(`http://127.0.0.1:${port}`);
    });
    let reason: string | undefined;
    onLine(child.stderr, (line) => {
      reason ??= REASON_LINE.exec(line)?.[1];
    });
    // "close" comes after "exit", once all output has been read, so the reason is known by now.
    child.once('close', (code) => {
      clearTimeout(timer);
      reject(
        new Error(reason ?? `Embedded backend exited before ready (code ${code ?? 'unknown'})`),
      );
    });
    child.on('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
  });
}
