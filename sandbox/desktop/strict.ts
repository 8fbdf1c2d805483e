import { EventEmitter } from 'node:events';

// What promises, `console.log` and assertions look for on any object.
const askedOfEverything = new Set(['then', 'toJSON', 'asymmetricMatch', 'nodeType', '$$typeof']);

/** Using a part of the platform that is not built here must fail at once, not do nothing. */
export function strict<T extends object>(name: string, target: T, absent: string[] = []): T {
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

/** Emits only the events that it was made for, and refuses listeners for any other. */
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

/** An event whose default a listener can prevent. */
export function createEvent<Details extends object>(details?: Details) {
  return {
    ...(details as Details),
    defaultPrevented: false,
    preventDefault() {
      this.defaultPrevented = true;
    },
  };
}
