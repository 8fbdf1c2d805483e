import { Failure } from '../../../shared/failure.ts';
import type { McpCanvasRequest } from '../../../shared/mcp/types.ts';
import type { McpCanvasWindow } from './canvas-window.ts';

/** Where a request finds the window when its turn comes. */
export interface Place {
  accountId?: string;
  workflowId?: string;
}

export const findPlace = ({ canvas, getAccountId }: McpCanvasWindow): Place => ({
  accountId: getAccountId(),
  workflowId: canvas.getState().workflowId,
});

/** Whether the agent has been told by now that its request came to nothing. */
export const hasExpired = ({ expiresAt }: McpCanvasRequest) =>
  Boolean(expiresAt) && expiresAt <= Date.now();

const WAY_BACK_MS = 1000;

/** What the work brings, or nothing once the agent could not hear of it any more. The work goes on. */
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
 * To be asked after each wait, in which the person may have signed out or opened another project. A
 * canvas that was never saved has no id to expect.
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
