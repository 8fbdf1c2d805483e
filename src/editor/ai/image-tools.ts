import type { ImageToolResult } from '../../../shared/image-tool-answers.ts';
import type { Payload } from '../../../shared/ipc-contracts.ts';
import { createReveError } from '../../../shared/reve-errors.ts';
import { callShell } from '../../backend/shell.ts';
import { timeZone } from '../../backend/time-zone.ts';
import { USAGE_EVENT } from '../../session/index.ts';
import type { AiToolId } from '../model/edit-session.ts';

/** Calls a service that changes a picture. Each call counts towards the month's allowance. */
export async function callImageTool<Tool extends AiToolId>(
  tool: Tool,
  request: Payload<Tool>,
): Promise<ImageToolResult> {
  try {
    const answer = await callShell(tool as AiToolId, { ...request, ...timeZone() } as never);
    if (answer.ok) return answer.data;
    throw answer.error;
  } catch (reason) {
    // This error says that the desktop application is missing, so it is not an error of the provider.
    if ((reason as { code?: string }).code === 'NO_SHELL') throw reason;
    const error = createReveError(reason);
    console.error('[AI Image Tool IPC]', tool, error.code, error);
    throw error;
  } finally {
    window.dispatchEvent(new Event(USAGE_EVENT));
  }
}
