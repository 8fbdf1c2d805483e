/*
 * Turns a message pushed to the page and its separate reply into one promise. requestCanvas stores
 * a pending entry under a random id and pushes the request, the page claims that id before it
 * acts, and reply settles it. A timeout, an abort, a failed delivery or a closing canvas rejects
 * it instead. Requests are accepted only after setReady(true).
 */
import { randomUUID } from 'node:crypto';
import { Failure } from '../../../shared/failure.ts';
import type { McpCanvasRequest, McpOutcome } from '../../../shared/mcp/types.ts';

/**
 * The local timer and the expiresAt that is sent to the page both use this span.
 */
const EXPIRES_AFTER_MS = 30_000;

type CanvasQuestion = Pick<McpCanvasRequest, 'toolName' | 'input'> & {
  workflowId?: string;
  clientId?: string;
};

export type CanvasRequests = ReturnType<typeof createCanvasRequests>;

/** Sends tool calls to the page that shows the canvas, and waits for its replies. */
export function createCanvasRequests(
  push: (request: McpCanvasRequest) => Promise<{ isDelivered: boolean }>,
) {
  const pending = new Map<string, PromiseWithResolvers<McpOutcome>>();
  let isReady = false;
  let revision = 0;

  /** Rejects all requests that are waiting for a reply. */
  function rejectPending(message: string) {
    // This counts up even if nothing was waiting, so a caller that noted the number earlier can
    // tell that the canvas has gone in between.
    revision += 1;
    for (const { reject } of pending.values()) reject(new Failure(message));
    pending.clear();
  }

  return {
    rejectPending,
    isReady: () => isReady,
    /** Changes each time the waiting requests were rejected. */
    revision: () => revision,

    async requestCanvas(
      { toolName, input, workflowId, clientId = 'default' }: CanvasQuestion,
      signal: AbortSignal,
    ): Promise<McpOutcome> {
      if (!isReady) throw new Failure('Open the Morlavex canvas before using MCP.');
      // An abort listener added to a signal that is already aborted never fires, so this case
      // needs its own check.
      if (signal.aborted) throw new Failure('MCP request cancelled.');
      const id = randomUUID();
      const answer = Promise.withResolvers<McpOutcome>();
      // The entry has to exist before the push, because the page may claim or answer before the
      // push has resolved.
      pending.set(id, answer);
      // Several of these may fire for one request. The first to settle the promise wins, and the
      // later ones have no effect.
      const giveUp = (message: string) => () => answer.reject(new Failure(message));
      const timer = setTimeout(
        giveUp('Canvas request timed out. Read getCanvas before retrying a mutation.'),
        EXPIRES_AFTER_MS,
      );
      const cancel = giveUp('MCP request cancelled. Read getCanvas before retrying a mutation.');
      signal.addEventListener('abort', cancel);
      const expiresAt = Date.now() + EXPIRES_AFTER_MS;
      // Delivery alone doesn't settle the request. Only a failed delivery does, and otherwise the
      // reply is awaited.
      push({ id, toolName, input, workflowId, clientId, expiresAt }).then(
        ({ isDelivered }) =>
          isDelivered || answer.reject(new Failure('Open the Morlavex canvas before using MCP.')),
        answer.reject,
      );
      try {
        // Without await the cleanup would run at once, and the id would be gone before the page
        // could claim it.
        return await answer.promise;
      } finally {
        clearTimeout(timer);
        signal.removeEventListener('abort', cancel);
        pending.delete(id);
      }
    },

    /** Whether the request still waits for its reply. The page asks before it runs anything. */
    claim: (id: unknown) => pending.has(String(id)),

    // A reply to an unknown or expired id is dropped, and a missing result becomes an empty
    // outcome.
    reply(id: unknown, result: unknown) {
      pending.get(String(id))?.resolve((result ?? {}) as McpOutcome);
    },

    setReady(now: boolean) {
      // The flag changes before the rejections, so a caller that tries again at once is refused
      // instead of left waiting.
      isReady = now;
      if (!now) rejectPending('The Morlavex canvas closed.');
    },
  };
}
