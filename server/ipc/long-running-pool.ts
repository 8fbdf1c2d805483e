import { Agent } from 'undici';

const DEFAULT_WAIT_MS = 25 * 60_000;
const CONNECT_TIMEOUT_MS = 30_000;

/** How long this process waits for the result of a generation from the backend. */
export function generationWaitMs() {
  const { MORLAVEX_DESKTOP_GENERATION_WAIT_MS, MORLAVEX_REQUEST_TIMEOUT_MS } = process.env;
  const wait = Number(MORLAVEX_DESKTOP_GENERATION_WAIT_MS || MORLAVEX_REQUEST_TIMEOUT_MS);
  return Number.isFinite(wait) && wait > 0 ? Math.ceil(wait) : DEFAULT_WAIT_MS;
}

let pool: { waitMs: number; agent: Agent } | undefined;

/** The connection pool for requests that can take many minutes. */
export function longRunningPool() {
  const waitMs = generationWaitMs();
  if (pool?.waitMs !== waitMs) {
    // `close` lets running requests finish.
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
