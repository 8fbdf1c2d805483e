import type { RequestInit } from 'undici';
import { Failure } from '../../../shared/failure.ts';
import { sendToService } from '../providers/ask-service.ts';

const REQUEST_TIMEOUT_MS = 30_000;
const LARGEST_ANSWER = 1024 ** 2;

/** The settings for signing in with an xAI account. */
export const xaiSettings = {
  issuer: () => requireSafeAddress(process.env.MORLAVEX_XAI_ISSUER_URL || 'https://auth.x.ai'),

  /** The client id that xAI has issued for this application. */
  clientId() {
    const id = process.env.MORLAVEX_XAI_CLIENT_ID?.trim();
    if (id) return id;
    throw new Failure(
      'Signing in with an xAI account is not set up on this installation: MORLAVEX_XAI_CLIENT_ID is missing. Use an xAI API key instead.',
    );
  },

  /** The address for reading the account's usage. Without it the usage is not shown. */
  billing() {
    const address = process.env.MORLAVEX_XAI_BILLING_URL;
    return address ? requireSafeAddress(address) : undefined;
  },

  /** The port to which xAI sends the browser back. 0 takes any free port. */
  callbackPort: () => Number(process.env.MORLAVEX_XAI_CALLBACK_PORT || 56121),
};

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/**
 * Checks an address and removes its last slash. Only encrypted connections are allowed, except to
 * this computer.
 */
export function requireSafeAddress(address: string) {
  const { protocol, hostname } = URL.canParse(address) ? new URL(address) : {};
  const isSafe =
    protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname ?? ''));
  if (isSafe) return address.replace(/\/+$/, '');
  throw new Failure(`An address of xAI must begin with https://, unlike "${address}"`);
}

/** Sends a request of the sign-in. It ends after 30 seconds, or when the sign-in is cancelled. */
export const askXaiSignIn = (address: string | URL, options: RequestInit, signal?: AbortSignal) =>
  sendToService(
    `${address}`,
    {
      headers: { Accept: 'application/json' },
      signal: AbortSignal.any([
        AbortSignal.timeout(REQUEST_TIMEOUT_MS),
        ...(signal ? [signal] : []),
      ]),
      ...options,
    },
    LARGEST_ANSWER,
  ).catch((cause) => {
    signal?.throwIfAborted();
    throw new Failure('xAI could not be reached. Check the connection and try again.', { cause });
  });

export async function discoverXaiEndpoints(signal?: AbortSignal) {
  const issuer = xaiSettings.issuer();
  const response = await askXaiSignIn(`${issuer}/.well-known/openid-configuration`, {}, signal);
  if (!response.ok) throw new Failure(`xAI OAuth discovery failed: HTTP ${response.status}`);
  const { authorization_endpoint, token_endpoint } = ((await response.json()) ?? {}) as Record<
    string,
    unknown
  >;
  return {
    authorization: requireXaiAddress(authorization_endpoint, issuer),
    token: requireXaiAddress(token_endpoint, issuer),
  };
}

function requireXaiAddress(value: unknown, issuer: string) {
  const url = typeof value === 'string' && URL.canParse(value) ? new URL(value) : undefined;
  const isXais =
    url?.protocol === 'https:' && (url.hostname === 'x.ai' || url.hostname.endsWith('.x.ai'));
  if (url && (isXais || url.origin === new URL(issuer).origin)) return url;
  throw new Failure(`xAI OAuth returned an unexpected endpoint: ${value}`);
}
