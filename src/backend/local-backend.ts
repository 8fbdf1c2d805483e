import { Failure } from '../../shared/failure.ts';
import { WINDOW_TOKEN_HEADER } from '../../shared/window-token.ts';
import { fetchBesidePage } from './browser/fetch-beside-page.ts';
import { callShell } from './shell.ts';
import type { StreamListener } from './stream-listener.ts';

/** Sends a request to the backend. It asks for the address each time, because a restart changes it. */
export async function fetchLocalBackend(path: string, { headers, ...request }: RequestInit = {}) {
  if (!window.morlavex) return fetchBesidePage(path, { headers, ...request });
  const { baseUrl, windowToken } = await callShell('backend-address');
  if (!baseUrl) throw new Failure('Embedded backend URL is not available');
  const withToken = new Headers(headers);
  withToken.set(WINDOW_TOKEN_HEADER, windowToken);
  const address = `${baseUrl.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`;
  return fetch(address, { headers: withToken, ...request });
}

const FIRST_PAUSE_MS = 300;
const LONGEST_PAUSE_MS = 5000;

/**
 * Receives the events of an address until the returned function is called. After a lost connection,
 * it continues after the last event.
 */
export function openLocalBackendEventSource(path: string, listener: StreamListener) {
  const closing = new AbortController();
  const { signal } = closing;
  let lastId = '';
  let pause = FIRST_PAUSE_MS;

  async function follow() {
    const headers = { Accept: 'text/event-stream', ...(lastId && { 'Last-Event-ID': lastId }) };
    const answer = await fetchLocalBackend(path, { headers, signal });
    if (!answer.ok || !answer.body) return answer.status < 500;
    pause = FIRST_PAUSE_MS;
    listener.onOpen?.();
    for await (const events of readEvents(answer.body)) {
      // Events that arrive together are handled without a pause, so that the window draws only once.
      for (const event of events) {
        if (signal.aborted) return true;
        lastId = event.id || lastId;
        listener.onEvent(event);
      }
    }
    return false;
  }

  async function run() {
    while (!signal.aborted) {
      const isOver = await follow().catch(() => false);
      if (signal.aborted) return;
      if (isOver) return listener.onRefused?.();
      listener.onReconnecting?.();
      await new Promise((done) => setTimeout(done, pause));
      pause = Math.min(pause * 2, LONGEST_PAUSE_MS);
    }
  }
  void run();
  return () => closing.abort();
}

/** Splits the stream into events, which end with an empty line. Its chunks can end anywhere. */
async function* readEvents(body: ReadableStream<Uint8Array>) {
  const letters = new TextDecoder();
  const reader = body.getReader();
  let rest = '';
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return;
    const frames = (rest + letters.decode(value, { stream: true })).split('\n\n');
    rest = frames.pop() ?? '';
    yield frames.map((frame) => ({ id: fieldOf(frame, 'id'), data: fieldOf(frame, 'data') }));
  }
}

const fieldOf = (frame: string, name: string) =>
  frame
    .split('\n')
    .filter((line) => line.startsWith(`${name}:`))
    .map((line) => line.slice(name.length + 1).trimStart())
    .join('\n');
