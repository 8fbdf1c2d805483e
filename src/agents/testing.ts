import { CAPABILITIES } from '../document/transactions/testing.ts';
import { openWindow } from '../queue/testing.ts';
import { type CallOrigin, createAgentCanvasTools } from './canvas-tools.ts';

/** A window with an open project and an agent. */
export async function openWithAgent(
  nodes: Parameters<typeof openWindow>[0],
  {
    /** Whether it is Morly, not an outside agent. */
    hasTurns = true,
    ...options
  }: Parameters<typeof openWindow>[1] & { hasTurns?: boolean } = {},
) {
  const open = await openWindow(nodes, options);
  const { canvas, queue } = open;
  let writtenNodeId: string | undefined;
  const tools = createAgentCanvasTools({
    canvas,
    queue,
    hasTurns,
    getCapabilities: () => CAPABILITIES,
    getReferenceAssets: () => [],
    findRefusal: () => undefined,
    findWrittenNodeId: () => writtenNodeId,
    findUnfinishedNodeId: () => writtenNodeId,
  });
  /** The open project as the target of a new call. */
  const here = (): CallOrigin => {
    const { workflowId = '', openings } = canvas.getState();
    return { runId: 'run', target: { workflowId, openings } };
  };
  let calls = 0;
  const call = (toolName: string, input: unknown, origin = here()) => {
    calls += 1;
    return again(toolName, input, origin);
  };
  /** Repeats the latest call. */
  const again = (toolName: string, input: unknown, origin = here()) =>
    tools.executeToolCall({ toolCallId: `call-${calls}`, toolName, input }, origin);
  return {
    ...open,
    tools,
    here,
    call,
    again,
    /** Lets the person type on a card, or stop typing. */
    write(nodeId?: string) {
      writtenNodeId = nodeId;
    },
  };
}
