import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import type { ManagedProviderBootstrap } from '../server/services/managed-provider-credentials.ts';
import { messageOf } from '../shared/failure.ts';

export const BACKEND_START_TIMEOUT_MS = 25_000;
export const BACKEND_MAX_RESTARTS = 5;
/** A backend that lived this long is sound: its next crash counts as the first one. */
const STEADY_AFTER_MS = 60_000;
const CREDENTIALS_TIMEOUT_MS = 10_000;
const READY_LINE = /Backend server running on http:\/\/localhost:(\d+)/;
const REASON_LINE = /^\[Startup\] (The backend cannot start\. .+)/;
const NOTICE_LINE = /^\[Notice\] (.+)/;

interface BackendProcessOptions {
  /** Starts the backend with all three of its standard streams connected. */
  spawnBackend(): ChildProcess;
  /** Opens the backend's internal routes. */
  capabilityToken: string;
  /** A backend that somebody else runs: then none is started here. */
  outsideAddress?: string;
  /** Hears what the backend wants the user to know. */
  onNotice?(text: string): void;
}

export type BackendProcess = ReturnType<typeof createBackendProcess>;

/** Keeps the backend running and hands it the managed credentials. */
export function createBackendProcess({
  spawnBackend,
  capabilityToken,
  outsideAddress,
  onNotice,
}: BackendProcessOptions) {
  let address = outsideAddress;
  let child: ChildProcess | undefined;
  let starting: Promise<string> | undefined;
  let restarts = 0;
  let restartTimer: NodeJS.Timeout | undefined;
  let isQuitting = false;
  let bootstrap: ManagedProviderBootstrap | undefined;
  let lastSent = Promise.resolve();

  /** The backend's base URL. Starts the backend when it does not run. */
  function ensureBackendProcess(): Promise<string> {
    if (starting) return starting;
    if (address) return Promise.resolve(address);
    starting = start().finally(() => {
      starting = undefined;
    });
    return starting;
  }

  async function start() {
    const started = spawnBackend();
    let readyAt: number | undefined;
    child = started;
    started.once('exit', (code) => {
      // An old child may end after a newer one has taken its place.
      if (child === started) {
        child = undefined;
        address = undefined;
      }
      if (readyAt === undefined || isQuitting) return;
      if (performance.now() - readyAt >= STEADY_AFTER_MS) restarts = 0;
      console.warn(`[Backend] exited unexpectedly (code ${code ?? 'unknown'}), scheduling restart`);
      scheduleBackendRestart();
    });
    started.stderr?.setEncoding('utf8').on('data', (text: string) => {
      console.error('[Backend] stderr:', text.trim());
    });
    onLine(started.stderr, (line) => {
      const notice = NOTICE_LINE.exec(line)?.[1];
      if (notice) onNotice?.(notice);
    });

    const baseUrl = await readyAddress(started);
    readyAt = performance.now();
    address = baseUrl;
    await inTurn(syncManagedProviderToBackend).catch((error) => {
      console.error('[Backend] credential handoff failed:', messageOf(error));
    });
    return baseUrl;
  }

  function scheduleBackendRestart() {
    if (isQuitting || restartTimer || restarts >= BACKEND_MAX_RESTARTS) return;
    restarts += 1;
    restartTimer = setTimeout(
      () => {
        restartTimer = undefined;
        ensureBackendProcess().catch((error) => {
          console.error('[Backend] restart failed:', messageOf(error));
          scheduleBackendRestart();
        });
      },
      Math.min(5000, 500 * restarts),
    );
  }

  const callInternalRoute = (
    baseUrl: string,
    path: string,
    method: 'POST' | 'DELETE',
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

    /** Held, so that a restarted backend gets its credentials without the window. */
    async onManagedProviderBootstrap(
      payload: ManagedProviderBootstrap['payload'],
      context: ManagedProviderBootstrap['context'],
    ) {
      bootstrap = { payload, context };
      await ensureBackendProcess();
      await inTurn(syncManagedProviderToBackend);
    },

    async onClearManagedCredentials() {
      bootstrap = undefined;
      await inTurn(clearManagedProviderFromBackend);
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

    stop() {
      isQuitting = true;
      clearTimeout(restartTimer);
      child?.kill();
    },
  };
}

/** Waits for the line in which the backend says where it listens. */
function readyAddress(child: ChildProcess) {
  return new Promise<string>((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(new Error(`Embedded backend startup timed out after ${BACKEND_START_TIMEOUT_MS}ms`));
      child.kill();
    }, BACKEND_START_TIMEOUT_MS);

    // Reads on after the ready line: a full pipe would block the backend.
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
    // Later than its exit: by now all that it said has been read.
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

function onLine(stream: Readable | null, listener: (line: string) => void) {
  if (stream) createInterface({ input: stream }).on('line', listener);
}
