import { Agent } from 'undici';

const DEFAULT_WAIT_MS = 25 * 60_000;
const CONNECT_TIMEOUT_MS = 30_000;

/** How long this process waits for a generation of the backend. */
export function generationWaitMs() {
  const { MORLAVEX_DESKTOP_GENERATION_WAIT_MS, MORLAVEX_REQUEST_TIMEOUT_MS } = process.env;
  const wait = Number(MORLAVEX_DESKTOP_GENERATION_WAIT_MS || MORLAVEX_REQUEST_TIMEOUT_MS);
  return Number.isFinite(wait) && wait > 0 ? Math.ceil(wait) : DEFAULT_WAIT_MS;
}

let pool: { waitMs: number; agent: Agent } | undefined;

/** The connections of requests that may take many minutes. */
export function longRunningPool() {
  const waitMs = generationWaitMs();
  if (pool?.waitMs !== waitMs) {
    // Closing lets the requests under way end first.
    pool?.agent.close();
    const agent = new Agent({
      headersTimeout: waitMs,
      bodyTimeout: waitMs,
      connect: { timeout: CONNECT_TIMEOUT_MS },
    });
    pool = { waitMs, agent };
  }
  return pool.agent;
}
