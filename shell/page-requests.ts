import { ipcMain } from 'electron';
import { deliveryOf } from '../shared/contracts/index.ts';
import type { IpcErrorRecord } from '../shared/envelope.ts';
import { type FailureDetails, messageOf } from '../shared/failure.ts';
import { channels, type PassedRequest } from '../shared/page-bridge.ts';
import type { MessageProcess } from './message-process.ts';
import type { PageAddress } from './page-address.ts';
import type { RunningOrders } from './running-orders.ts';

/**
 * Passes the page's requests on, and never opens them: a large project would hold up the mouse.
 * The function returned says whether something is being done for the page, generations aside.
 */
export function passOnRequests(
  page: PageAddress,
  { request }: Pick<MessageProcess, 'request'>,
  orders: Pick<RunningOrders, 'follow'>,
) {
  let unanswered = 0;

  ipcMain.handle(channels.request, async (event, { name, mayRepeat, payload }: PassedRequest) => {
    if (!page.isSenderOf(event)) throw new Error('Only the page itself may ask the shell');
    const answer = request(name, payload, mayRepeat).catch((error) => refusal(name, error));
    if (deliveryOf(name)?.isPaidOrder) {
      orders.follow(answer);
      return answer;
    }
    unanswered += 1;
    return answer.finally(() => {
      unanswered -= 1;
    });
  });

  return () => unanswered > 0;
}

function refusal(channel: string, error: unknown) {
  console.error(`[Messages] ${channel} got no answer:`, messageOf(error));
  const { code = 'INTERNAL_ERROR', statusCode = 500 } = error as FailureDetails;
  const timestamp = new Date().toISOString();
  const record = { ok: false, channel, code, statusCode, details: {}, timestamp } as const;
  const envelope: IpcErrorRecord = { ...record, message: messageOf(error) };
  return new TextEncoder().encode(JSON.stringify(envelope));
}
