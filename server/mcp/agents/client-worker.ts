/*
 * Does the file work of the client thread: each message is one call, run to its end and answered
 * with one message. Answers leave in the order of the calls, by which the other side matches them.
 */
import { parentPort } from 'node:worker_threads';
import { messageOf } from '../../../shared/failure.ts';
import { hashToken } from '../endpoint/mcp-settings.ts';
import type { ClientAnswer, ClientCall } from './client-thread.ts';
import { createMcpClientManager } from './index.ts';

let formerTokens: readonly string[] = [];
const manager = createMcpClientManager({
  isFormerToken: (token) => formerTokens.includes(hashToken(token)),
});

parentPort?.on('message', (call: ClientCall) => {
  // Set before the work starts, since the manager may ask isFormerToken during it.
  formerTokens = call.formerTokens;
  parentPort?.postMessage(answer(call));
});

function answer({ work }: ClientCall): ClientAnswer {
  try {
    if (work.name === 'list') return { value: manager.list(...work.args) };
    if (work.name === 'set') return { value: manager.set(...work.args) };
    return { value: manager.reconcile(...work.args) };
  } catch (error) {
    // Only the message crosses over; the other side makes a Failure of it.
    return { error: messageOf(error) };
  }
}
