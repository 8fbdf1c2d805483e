import type { Page } from 'playwright-core';
import type { RequestName } from '../../shared/contracts/index.ts';
import { mayRepeat } from '../../shared/contracts/index.ts';
import type { Envelope } from '../../shared/envelope.ts';
import type { Answer, Payload } from '../../shared/ipc-contracts.ts';
import type { PageBridge } from '../../shared/page-bridge.ts';

/** Sends a request to the shell as the page does, and returns the envelope, also of an error. */
export async function invokeShell(
  window: Page,
  name: string,
  payload?: object,
): Promise<Envelope<unknown>> {
  const repeats = mayRepeat(name as RequestName, payload);
  const answer = await window.evaluate(
    ([name, payload, repeats]) =>
      (globalThis as unknown as { morlavex: PageBridge }).morlavex.invoke(name, payload, repeats),
    [name as RequestName, JSON.stringify(payload ?? {}), repeats] as const,
  );
  return JSON.parse(answer);
}

/** Sends a request to the shell as the page does. Throws if it fails. */
export async function askShell<Name extends RequestName>(
  window: Page,
  name: Name,
  payload?: Payload<Name>,
) {
  const answer = await invokeShell(window, name, payload);
  if (!answer.ok) throw new Error(`${name}: ${answer.message}`);
  return answer.value as Answer<Name>;
}
