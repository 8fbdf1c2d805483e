import { useEffect } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import type { McpCanvasRequest, McpOutcome } from '../../../shared/mcp/types.ts';
import { callShell } from '../../backend/shell.ts';
import { createMcpCanvasHandler } from './canvas-handler.ts';
import type { McpCanvasWindow } from './canvas-window.ts';

/**
 * The last message to the shell. Messages are sent in order, since a late one from an earlier canvas
 * could block the current one.
 */
let announcing = Promise.resolve();

function announce(ready: boolean, after: Promise<unknown> = Promise.resolve()) {
  announcing = announcing
    .then(() => after)
    .then(() => callShell('mcp-ready', { ready }))
    .then(() => {}, reportLoss);
}

/**
 * Lets outside agents work on this window's canvas while it is ready. Requests are handled one after the
 * other.
 */
export function useMcpCanvasBridge(canvasWindow: McpCanvasWindow, isReady: boolean) {
  useEffect(() => {
    const { morlavex } = window;
    if (!morlavex || !isReady) return;
    const handle = createMcpCanvasHandler(canvasWindow);
    let isOver = false;
    let queue = Promise.resolve();

    async function serve(request: McpCanvasRequest) {
      const { id } = request;
      if (isOver) return;
      // If the request can't be claimed, nobody waits for it any more.
      const { ok } = await callShell('mcp-claim', { id });
      if (!ok || isOver) return;
      const result = await handle(request).catch(
        (error): McpOutcome => ({ ok: false, error: messageOf(error) || 'Canvas tool failed' }),
      );
      await callShell('mcp-reply', { id, result });
    }

    const stopListening = morlavex.onMcpCanvasRequest((request) => {
      queue = queue.then(() => serve(request)).catch(reportLoss);
    });
    announce(true);
    return () => {
      isOver = true;
      stopListening();
      // The running request is finished and answered first.
      announce(false, queue);
    };
  }, [canvasWindow, isReady]);
}

const reportLoss = (error: unknown) => console.error('[MCP] the shell did not hear:', error);
