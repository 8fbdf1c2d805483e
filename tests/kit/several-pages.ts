import { vi } from 'vitest';

/** One load of the page, in a tab or a window. */
export interface LoadedPage {
  session: Map<string, string>;
  window: EventTarget;
  isGone: boolean;
}

/** A browser's storage, whose entries are also its properties. */
export const storageOf = (entries: () => Map<string, string>) =>
  new Proxy(
    {
      getItem: (key: string) => entries().get(key) ?? null,
      setItem: (key: string, text: string) => void entries().set(key, text),
      removeItem: (key: string) => void entries().delete(key),
    },
    {
      ownKeys: () => [...entries().keys()],
      getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
    },
  );

/**
 * Lets several pages run in one process, with false timers. Each page has its own window, session storage
 * and timers, and all share `stored`. `running.page` is the page whose code is running.
 */
export function installPages(running: { page: LoadedPage }, stored: Map<string, string>) {
  vi.stubGlobal(
    'localStorage',
    storageOf(() => stored),
  );
  vi.stubGlobal(
    'sessionStorage',
    storageOf(() => running.page.session),
  );
  Object.defineProperty(globalThis, 'window', {
    configurable: true,
    get: () => running.page.window,
  });
  vi.useFakeTimers();
  for (const name of ['setTimeout', 'setInterval'] as const) {
    const start = globalThis[name] as (work: () => void, ms?: number) => unknown;
    vi.stubGlobal(name, (work: (...given: unknown[]) => void, ms?: number, ...given: unknown[]) => {
      const { page } = running;
      return start(() => {
        if (page.isGone) return;
        // Whatever the work awaits goes on before the next timer, so nobody else is here until then.
        running.page = page;
        work(...given);
      }, ms);
    });
  }
}
