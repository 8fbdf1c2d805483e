import { Failure } from '../../shared/failure.ts';
import { type Handlers, validateIpcPayload } from '../../shared/ipc-contracts.ts';
import type { AuthErrorAnswer, Envelope, IpcErrorRecord } from '../../shared/page-bridge.ts';
import { normalizeIpcError } from './ipc-errors.ts';
import type { MessageTelemetry } from './message-telemetry.ts';

interface Dependencies {
  telemetry: Pick<MessageTelemetry, 'recordIpcInvocation'>;
  /** The account service no longer accepts the signed-in account. */
  onAuthRejected: () => void | Promise<void>;
}

type Handler = (payload: unknown) => unknown;

/** The page's sign-in reads code and status of these failures from an ordinary answer. */
const signInRequests = new Set(['sign-in-exchange', 'account-status']);

/** Finds the handler of each message, and answers every message with an envelope. */
export function createMessageRegistry({ telemetry, onAuthRejected }: Dependencies) {
  const handlers = new Map<string, Handler>();

  async function answer(name: string, payload: unknown) {
    const handler = handlers.get(name);
    if (!handler) {
      throw new Failure(`Nothing answers the request "${name}"`, {
        code: 'UNKNOWN_REQUEST',
        statusCode: 404,
      });
    }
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

  async function signInFailure({ message, code, statusCode }: IpcErrorRecord) {
    if (statusCode === 401 || statusCode === 403) {
      try {
        await onAuthRejected();
      } catch (error) {
        console.error('[Auth] The rejected account could not be forgotten:', error);
      }
    }
    return { __authError: { message, code, statusCode } } satisfies AuthErrorAnswer;
  }

  return {
    register(group: Handlers) {
      for (const [name, handler] of Object.entries(group)) {
        if (handlers.has(name)) throw new Error(`Two handlers answer the request "${name}"`);
        handlers.set(name, handler as Handler);
      }
    },

    async request(name: string, payload?: unknown): Promise<Envelope<unknown>> {
      try {
        return { ok: true, value: await answer(name, payload) };
      } catch (thrown) {
        const record = normalizeIpcError(name, thrown);
        console.error('[IPC Error]', record);
        if (!signInRequests.has(name)) return record;
        return { ok: true, value: await signInFailure(record) };
      }
    },
  };
}
