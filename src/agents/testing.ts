import { CAPABILITIES } from '../document/transactions/testing.ts';
import { openWindow } from '../queue/testing.ts';
import { createAgentCanvasTools } from './canvas-tools.ts';

/** A window with a project open, and an agent at work on it. */
export async function openWithAgent(...given: Parameters<typeof openWindow>) {
  const open = await openWindow(...given);
  const { canvas, queue } = open;
  let isWriting = false;
  const tools = createAgentCanvasTools({
    canvas,
    queue,
    getCapabilities: () => CAPABILITIES,
    getReferenceAssets: () => [],
    isWritingOnCard: () => isWriting,
  });
  /** The open project, as a call notes it that comes in now. */
  const here = () => {
    const { workflowId = '', openings } = canvas.getState();
    return { runId: 'run', target: { workflowId, openings } };
  };
  let calls = 0;
  const call = (toolName: string, input: unknown, origin = here()) => {
    calls += 1;
    return again(toolName, input, origin);
  };
  /** The latest call once more. */
  const again = (toolName: string, input: unknown, origin = here()) =>
    tools.executeToolCall({ toolCallId: `call-${calls}`, toolName, input }, origin);
  return {
    ...open,
    tools,
    here,
    call,
    again,
    write(isAtIt: boolean) {
      isWriting = isAtIt;
    },
  };
}
