import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, vi } from 'vitest';
import { startProviders } from '../../sandbox/providers/server.ts';

export interface SeenRequest {
  /** The route as its server declares it. */
  route: string;
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: each route notes what it finds worth knowing
  notes: Record<string, any>;
}

export type ProviderSandbox = Awaited<ReturnType<typeof startProviderSandbox>>;

/** Starts the stand-ins of all media services. */
export async function startProviderSandbox() {
  const dataDir = mkdtempSync(join(tmpdir(), 'providers-'));
  const { url, settings, close } = await startProviders({ dataDir });
  const allRequests = async () =>
    (await (await fetch(`${url}/sandbox/requests`)).json()) as SeenRequest[];
  let forgotten = 0;
  return {
    url,
    settings,
    /** The requests since the last `reset`, of one route or of all. */
    async requests(route?: string) {
      const recent = (await allRequests()).slice(forgotten);
      return recent.filter((request) => !route || request.route === route);
    },
    /** Removes all faults and forgets the earlier requests. */
    async reset() {
      await fetch(`${url}/sandbox/faults`, { method: 'DELETE' });
      forgotten = (await allRequests()).length;
    },
    /** `sandbox/http/faults.ts` lists the faults. */
    async addFault(route: string, fault: object) {
      const body = JSON.stringify({ route, ...fault });
      const { ok } = await fetch(`${url}/sandbox/faults`, { method: 'POST', body });
      if (!ok) throw new Error(`The sandbox has no such fault: ${body}`);
    },
    async close() {
      await close();
      rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Starts the stand-ins for all tests of a file, and resets them before each test. */
export async function shareProviderSandbox() {
  const sandbox = await startProviderSandbox();
  afterAll(sandbox.close);
  beforeEach(async () => {
    for (const [name, value] of Object.entries(sandbox.settings)) vi.stubEnv(name, value);
    await sandbox.reset();
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
  });
  return sandbox;
}
