import { Failure } from '../../../shared/failure.ts';
import type { McpCanvasRequest } from '../../../shared/mcp/types.ts';
import type { McpCanvasWindow } from './canvas-window.ts';

/** The account and the project that are open when a request is handled. */
export interface Place {
  accountId?: string;
  workflowId?: string;
}

/** A request with the place that it was made for. */
export interface CheckedRequest {
  request: McpCanvasRequest;
  start: Place;
  /** Throws when the account or the canvas has changed since the request. */
  check(workflowId: string | undefined): void;
}

export const findPlace = ({ canvas, getAccountId }: McpCanvasWindow): Place => ({
  accountId: getAccountId(),
  workflowId: canvas.getState().workflowId,
});

/** Whether the agent has already been told that its request has failed. */
export const hasExpired = ({ expiresAt }: McpCanvasRequest) =>
  Boolean(expiresAt) && expiresAt <= Date.now();

const WAY_BACK_MS = 1000;

/**
 * Waits for the work, but no longer than the agent waits for the answer. Then the result is undefined,
 * and the work goes on.
 */
export async function whileAwaited<Result>(
  { expiresAt }: McpCanvasRequest,
  work: Promise<Result>,
): Promise<Result | undefined> {
  const tooLate = Promise.withResolvers<undefined>();
  const timer = setTimeout(tooLate.resolve, expiresAt - Date.now() - WAY_BACK_MS);
  try {
    return await Promise.race([work, tooLate.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Checks that the same account and canvas are still open. Has to be called after each wait. A canvas
 * that was never saved has no id to compare.
 */
export function checkPlace(
  window: McpCanvasWindow,
  request: McpCanvasRequest,
  start: Place,
  expectedId: string | undefined,
) {
  if (hasExpired(request)) {
    throw new Failure('MCP request expired. Read getCanvas before retrying.');
  }
  const now = findPlace(window);
  if (!now.accountId || now.accountId !== start.accountId) {
    throw new Failure('The signed-in account changed. Reconnect before continuing.');
  }
  const isNeverSaved = !start.workflowId && !now.workflowId;
  if (now.workflowId !== expectedId && !isNeverSaved) throw anotherCanvas();
}

export const anotherCanvas = () =>
  new Failure('The active canvas changed. Read getCanvas again before continuing.');
