import type { AuthErrorAnswer, Envelope } from '../../shared/envelope.ts';
import { Failure } from '../../shared/failure.ts';
import { type Handlers, validateIpcPayload } from '../../shared/ipc-contracts.ts';
import { normalizeIpcError } from './ipc-errors.ts';
import type { MessageTelemetry } from './message-telemetry.ts';

interface Dependencies {
  handlers: Partial<Handlers>;
  telemetry: Pick<MessageTelemetry, 'recordIpcInvocation'>;
}

type Handler = (payload: unknown) => unknown;

/**
 * The requests whose errors are sent as ordinary answers, because the sign-in needs their code and
 * status.
 */
const signInRequests = new Set(['sign-in-exchange', 'account-status']);

/** Creates the function that passes each request to its handler and puts the result into an envelope. */
export function createMessageRegistry({ handlers, telemetry }: Dependencies) {
  const known = new Map(Object.entries(handlers) as [string, Handler][]);

  async function answer(name: string, payload: unknown) {
    const handler = known.get(name);
    if (!handler) throw unknownRequest(name);
    const started = performance.now();
    let success = false;
    try {
      const result = await handler(validateIpcPayload(name, payload));
      success = true;
      return result;
    } finally {
      telemetry.recordIpcInvocation(name, performance.now() - started, success);
    }
  }

  return async function request(name: string, payload?: unknown): Promise<Envelope<unknown>> {
    try {
      return { ok: true, value: await answer(name, payload) };
    } catch (thrown) {
      const record = normalizeIpcError(name, thrown);
      console.error('[IPC Error]', record);
      // The record has a message for people, which may not name the cause.
      if (!(thrown instanceof Failure)) console.error(thrown);
      if (!signInRequests.has(name)) return record;
      const { message, code, statusCode } = record;
      const value: AuthErrorAnswer = { __authError: { message, code, statusCode } };
      return { ok: true, value };
    }
  };
}

export const unknownRequest = (name: string) =>
  new Failure(`Nothing answers the request "${name}"`, {
    code: 'UNKNOWN_REQUEST',
    statusCode: 404,
  });

type Joined<Groups> = Groups extends [infer First, ...infer Others]
  ? First & Joined<Others>
  : unknown;

/** Merges groups of handlers. Throws if two handlers have the same name, which the types can't check. */
export function mergeHandlers<Groups extends Partial<Handlers>[]>(...groups: Groups) {
  const entries = groups.flatMap((group) => Object.entries(group));
  const joined = Object.fromEntries(entries);
  for (const [name, handler] of entries) {
    if (joined[name] !== handler) throw new Error(`Two handlers answer the request "${name}"`);
  }
  return joined as Joined<Groups>;
}
