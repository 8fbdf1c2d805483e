import type { RequestName } from '../../shared/contracts/index.ts';
import { mayRepeat } from '../../shared/contracts/index.ts';
import type { Envelope } from '../../shared/envelope.ts';
import { Failure } from '../../shared/failure.ts';
import type { Answer, Payload } from '../../shared/ipc-contracts.ts';
import type { PageBridge } from '../../shared/page-bridge.ts';

declare global {
  interface Window {
    /** The bridge to the shell. Missing when the page runs in a browser. */
    morlavex?: PageBridge;
  }
}

/** The handlers for the browser, kept after loading because a page that is being closed can't wait. */
let loadedBrowser: Promise<typeof import('./browser/index.ts')> | undefined;

/** In a browser, waits for pictures that would be lost if the page closed now. */
export const finishOrders = async () => (await loadedBrowser)?.finishOrders();

/**
 * Sends a request to the shell or, in a browser, to the handlers that replace it. Errors are thrown
 * with their code, status and details.
 */
export async function callShell<Name extends RequestName>(
  name: Name,
  payload?: Payload<Name>,
): Promise<Answer<Name>> {
  const bridge = window.morlavex;
  if (!bridge) {
    loadedBrowser ??= import('./browser/index.ts');
    return (await loadedBrowser).answerInBrowser(name, payload ?? ({} as Payload<Name>));
  }
  const answer = await bridge.invoke(name, JSON.stringify(payload ?? {}), mayRepeat(name, payload));
  const envelope: Envelope<Answer<Name>> = JSON.parse(answer);
  if (envelope.ok) return envelope.value;
  const { message, code, statusCode, details } = envelope;
  throw new Failure(message, { code, statusCode, details });
}
