import { EventEmitter } from 'node:events';

// Properties that promises, `console.log` and assertions read from any object.
const askedOfEverything = new Set(['then', 'toJSON', 'asymmetricMatch', 'nodeType', '$$typeof']);

/**
 * Makes the use of any part of Electron that isn't built here fail at once, instead of doing
 * nothing.
 */
export function failOnUnknownParts<T extends object>(
  name: string,
  target: T,
  absent: string[] = [],
): T {
  const isKnown = (key: string | symbol) =>
    typeof key === 'symbol' ||
    key in target ||
    absent.includes(key) ||
    askedOfEverything.has(key) ||
    key.startsWith('_');
  return new Proxy(target, {
    get(from, key, receiver) {
      if (!isKnown(key)) throw new Error(`${name}.${String(key)} is not built in sandbox/desktop`);
      return Reflect.get(from, key, receiver);
    },
  });
}

export function refuseUnknownKeys(name: string, given: object, known: readonly string[]) {
  const unknown = Object.keys(given).filter((key) => !known.includes(key));
  if (unknown.length > 0) {
    throw new Error(`${name}: ${unknown.join(', ')} is not built in sandbox/desktop`);
  }
}

/** An emitter for a fixed list of events. Listening to any other event fails. */
export class StrictEmitter extends EventEmitter {
  private readonly known: ReadonlySet<string | symbol>;

  constructor(known: readonly string[]) {
    super();
    this.known = new Set([...known, 'newListener', 'removeListener']);
  }

  override on(event: string | symbol, listener: (...args: never[]) => void) {
    if (!this.known.has(event)) {
      throw new Error(`The event "${String(event)}" is not built in sandbox/desktop`);
    }
    return super.on(event, listener as (...args: unknown[]) => void);
  }

  override addListener(event: string | symbol, listener: (...args: never[]) => void) {
    return this.on(event, listener);
  }
}

/** An event whose default action a listener can prevent. */
export function createEvent<Details extends object>(details?: Details) {
  return {
    ...(details as Details),
    defaultPrevented: false,
    preventDefault() {
      this.defaultPrevented = true;
    },
  };
}
