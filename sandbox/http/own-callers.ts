import type { IncomingMessage } from 'node:http';

const THIS_MACHINE = ['localhost', '127.0.0.1', '[::1]'];

/**
 * Whether a request comes from this machine's own programs and pages: any web page that a developer
 * reads can reach a loopback port. The application's window has no origin of its own and shows the
 * key that its settings gave it.
 */
export function isOwnCaller(
  { headers, socket }: IncomingMessage,
  givenKey: string | null,
  key = '',
) {
  const { host = '', origin, 'sec-fetch-site': site } = headers;
  // A foreign name that resolves to this machine would make a web page look like our own.
  if (!THIS_MACHINE.some((name) => host === `${name}:${socket.localPort}`)) return false;
  if (origin === undefined) return site !== 'cross-site';
  if (key && givenKey === key) return true;
  return URL.canParse(origin) && THIS_MACHINE.includes(new URL(origin).hostname);
}
