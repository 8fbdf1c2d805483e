import type { Duplex } from 'node:stream';
import { Failure, type FailureDetails, messageOf } from '../../shared/failure.ts';

/** A message: fields that are sent as JSON, and `bytes` that are sent unchanged. */
interface Message {
  bytes?: Uint8Array;
}

type Service = (question: Message) => Promise<Message | undefined>;

export type Channel<Other extends object> = ReturnType<typeof openChannel<Other>>;

/** The error when the other process ends before it has answered. */
export class Interrupted extends Failure {}

const HEADER_BYTES = 12;

/**
 * Connects two processes over a pipe, so that each can call the services of the other. `own` are the
 * services of this process. A message consists of a header (length, id, length of the JSON), the JSON
 * and the bytes. An answer has the negative id of its question.
 */
export function openChannel<Other extends object>(pipe: Duplex, own: object) {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  const closed = Promise.withResolvers<void>();
  let isOpen = true;
  let lastId = 0;

  function send(id: number, content: unknown, bytes: Uint8Array = new Uint8Array()) {
    const head = Buffer.from(JSON.stringify(content));
    const header = Buffer.alloc(HEADER_BYTES);
    header.writeUInt32LE(head.length + bytes.length, 0);
    header.writeInt32LE(id, 4);
    header.writeUInt32LE(head.length, 8);
    pipe.cork();
    for (const part of [header, head, bytes]) pipe.write(part);
    pipe.uncork();
  }

  function ask(name: string, question: Message = {}) {
    if (!isOpen) return Promise.reject(interrupted());
    lastId += 1;
    const answer = Promise.withResolvers<unknown>();
    waiting.set(lastId, answer);
    const { bytes, ...plain } = question;
    send(lastId, [name, plain], bytes);
    return answer.promise;
  }

  async function answer(id: number, [name, plain]: [string, object], bytes: Uint8Array) {
    try {
      const service = (own as Record<string, Service>)[name];
      if (!service) throw new Error(`Nothing answers "${name}"`);
      const { bytes: given, ...value } = (await service(join(plain, bytes))) ?? {};
      if (isOpen) send(-id, { value }, given);
    } catch (error) {
      const { code, statusCode } = error as FailureDetails;
      if (isOpen) send(-id, { failure: { message: messageOf(error), code, statusCode } });
    }
  }

  function receive(id: number, head: Buffer, bytes: Uint8Array) {
    const content = JSON.parse(head.toString());
    if (id > 0) return void answer(id, content, bytes);
    const question = waiting.get(-id);
    waiting.delete(-id);
    if (content.failure) {
      question?.reject(new Failure(content.failure.message, content.failure));
    } else question?.resolve(join(content.value, bytes));
  }

  function close() {
    if (!isOpen) return;
    isOpen = false;
    for (const { reject } of waiting.values()) reject(interrupted());
    waiting.clear();
    closed.resolve();
  }

  pipe.on('data', createReader(receive));
  for (const event of ['end', 'close', 'error']) pipe.on(event, close);

  return {
    /** The services of the other process. */
    other: new Proxy({} as Other, {
      get: (_, name: string) => (question?: Message) => ask(name, question),
    }),
    isOpen: () => isOpen && pipe.writable,
    closed: closed.promise,
  };
}

const join = (plain: object, bytes: Uint8Array): Message =>
  bytes.length > 0 ? { ...plain, bytes } : plain;

const interrupted = () =>
  new Interrupted('Morlavex was interrupted. Try again.', {
    code: 'INTERRUPTED',
    statusCode: 503,
  });

/** Creates a function that takes the chunks of the stream and passes on whole messages. */
function createReader(receive: (id: number, head: Buffer, bytes: Uint8Array) => void) {
  const header = Buffer.alloc(HEADER_BYTES);
  let target = header;
  let filled = 0;

  return (chunk: Buffer) => {
    for (let taken = 0; taken < chunk.length; ) {
      const copied = chunk.copy(target, filled, taken);
      taken += copied;
      filled += copied;
      if (filled < target.length) continue;
      filled = 0;
      if (target === header) {
        // `allocUnsafe` would take memory from a shared pool, and cloning the message would copy all of
        // it.
        target = Buffer.allocUnsafeSlow(header.readUInt32LE(0));
      } else {
        const body = target;
        const headLength = header.readUInt32LE(8);
        target = header;
        receive(header.readInt32LE(4), body.subarray(0, headLength), body.subarray(headLength));
      }
    }
  };
}
