/*
 * Answers the page's requests by handing their bytes to the message process, and remembers which
 * are still open. The sender is checked first, and a failed request becomes an encoded error
 * record, so the page receives bytes in that case too. Paid orders are followed by the running
 * orders, while the others stay in a set that the two returned questions read.
 */
import { ipcMain } from 'electron';
import { deliveryOf } from '../shared/contracts/index.ts';
import type { IpcErrorRecord } from '../shared/envelope.ts';
import { type FailureDetails, messageOf } from '../shared/failure.ts';
import { channels, type PassedRequest } from '../shared/page-bridge.ts';
import { isChoosingFiles } from './dialogs.ts';
import type { MessageProcess } from './message-process.ts';
import type { PageAddress } from './page-address.ts';
import type { RunningOrders } from './running-orders.ts';

/** Passes the page's requests on, and never opens them: a large project would hold up the mouse. */
export function passOnRequests(
  page: PageAddress,
  { request }: Pick<MessageProcess, 'request'>,
  orders: Pick<RunningOrders, 'follow'>,
) {
  // Holds the request objects and not their names, so two open requests of the same name count
  // separately.
  const unanswered = new Set<PassedRequest>();

  ipcMain.handle(channels.request, async (event, passed: PassedRequest) => {
    if (!page.isSenderOf(event)) throw new Error('Only the page itself may ask the shell');
    const { name, mayRepeat, payload } = passed;
    // The failure is turned into an answer before the promise is passed on, so following an order
    // or clearing the set doesn't have to deal with a rejected request.
    const answer = request(name, payload, mayRepeat).catch((error) => refusal(name, error));
    if (deliveryOf(name)?.isPaidOrder) {
      orders.follow(answer);
      return answer;
    }
    unanswered.add(passed);
    return answer.finally(() => unanswered.delete(passed));
  });

  return {
    /** Whether something is being done for the page, generations aside. */
    hasOpenRequests: () => unanswered.size > 0,
    /** Whether files are being written for the person, such as downloads. */
    isWritingFiles: () =>
      !isChoosingFiles() && [...unanswered].some(({ name }) => deliveryOf(name)?.writesFiles),
  };
}

function refusal(channel: string, error: unknown) {
  console.error(`[Messages] ${channel} got no answer:`, messageOf(error));
  // An error that carries neither field, such as a plain Error, is reported as INTERNAL_ERROR with
  // status 500.
  const { code = 'INTERNAL_ERROR', statusCode = 500 } = error as FailureDetails;
  const timestamp = new Date().toISOString();
  const record = { ok: false, channel, code, statusCode, details: {}, timestamp } as const;
  const envelope: IpcErrorRecord = { ...record, message: messageOf(error) };
  return new TextEncoder().encode(JSON.stringify(envelope));
}
