/*
 * Carries commands and events between this process and the browser over one pair of pipes. Each
 * command gets a number and waits in a map until the reply with that number settles its promise.
 * Messages without a number are events, which go to the listeners of the session they name. When
 * the output closes, the waiting commands fail and new ones are rejected.
 */
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
/**
 * A reply has an `id` with a `result` or an `error`; an event has a `method` and `params` but no
 * `id`. Check `id` before using the others.
 */
type Message = {
  id?: number;
  sessionId?: string;
  method: string;
  params: unknown;
  result: unknown;
  error?: { message: string };
};

/** The messages of one page. The session without an id belongs to the browser itself. */
export class Session {
  private readonly emitter = new EventEmitter();
  readonly id: string | undefined;
  readonly send: <Name extends keyof Commands>(
    name: Name,
    ...params: Commands[Name]['paramsType']
  ) => Promise<Commands[Name]['returnType']>;

  constructor(id: string | undefined, send: Session['send']) {
    this.id = id;
    this.send = send;
  }

  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name][0]) => void) {
    this.emitter.on(name, listener);
  }

  emit(name: string, event: unknown) {
    this.emitter.emit(name, event);
  }
}

/**
 * Connects to the browser with the DevTools protocol over two pipes: JSON texts, each ended by a
 * zero byte.
 */
export function connectTo(input: Writable, output: Readable) {
  const waiting = new Map<number, { done(result: unknown): void; fail(error: Error): void }>();
  const sessions = new Map<string | undefined, Session>();
  let isClosed = false;
  let lastId = 0;
  let parts: Buffer[] = [];

  function openSession(sessionId?: string) {
    const session = new Session(sessionId, (method, ...[params]) => {
      // No reply can come any more, so without this the caller would wait forever.
      if (isClosed) return Promise.reject(new Error(`${method}: the browser has ended`));
      // The numbers are shared by all sessions, so a reply can be matched without looking at its
      // session.
      const id = ++lastId;
      input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      return new Promise((done, fail) => {
        const failNamed = (error: Error) => fail(new Error(`${method}: ${error.message}`));
        waiting.set(id, { done: done as (result: unknown) => void, fail: failNamed });
      });
    });
    sessions.set(sessionId, session);
    return session;
  }

  function receive(text: string) {
    const { id, sessionId, method, params, result, error } = JSON.parse(text) as Message;
    if (id === undefined) {
      // Events of a session that is unknown or already closed are dropped.
      sessions.get(sessionId)?.emit(method, params);
      return;
    }
    const call = waiting.get(id);
    waiting.delete(id);
    if (error) call?.fail(new Error(error.message));
    else call?.done(result);
  }

  // A chunk can end in the middle of a message or hold several. If one ends after `{"id":` and the
  // next begins with `1}` and a zero byte, the first part waits in `parts` and both are joined
  // before parsing.
  output.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      // The bytes are joined before they are decoded, so a character split between two chunks
      // stays whole.
      const text = Buffer.concat(parts).toString();
      parts = [];
      start = end + 1;
      receive(text);
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
  output.on('close', () => {
    isClosed = true;
    for (const { fail } of waiting.values()) fail(new Error('the browser has ended'));
    waiting.clear();
  });
  // Writing fails when the browser has ended; that is handled when its output closes.
  input.on('error', () => {});

  // `closeSession` only stops the delivery of events; commands already sent still get their
  // replies, because those are found by number.
  return { browser: openSession(), openSession, closeSession: (id: string) => sessions.delete(id) };
}
