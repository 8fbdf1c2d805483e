import type { IncomingMessage } from 'node:http';

const THIS_MACHINE = ['localhost', '127.0.0.1', '[::1]'];

/**
 * Whether a request comes from a program or page on this computer. Any web page that a developer
 * visits could otherwise reach a loopback port. The application's window has no origin and is
 * recognised by the key from its settings.
 */
export function isCallerOnThisComputer(
  { headers, socket }: IncomingMessage,
  givenKey: string | null,
  key = '',
) {
  const { host = '', origin, 'sec-fetch-site': site } = headers;
  // A foreign host name that leads to this computer would make a web page look like one of ours.
  if (!THIS_MACHINE.some((name) => host === `${name}:${socket.localPort}`)) return false;
  if (origin === undefined) return site !== 'cross-site';
  if (key && givenKey === key) return true;
  return URL.canParse(origin) && THIS_MACHINE.includes(new URL(origin).hostname);
}
