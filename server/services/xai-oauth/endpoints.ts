import type { RequestInit } from 'undici';
import { Failure } from '../../../shared/failure.ts';
import { fetchPatiently } from '../../utils/patient-fetch.ts';

const REQUEST_TIMEOUT_MS = 30_000;
const LARGEST_ANSWER = 1024 ** 2;

/** The settings that lead the sign-in to xAI, or to a server in its place. */
export const xaiSettings = {
  issuer: () => requireSafeAddress(process.env.MORLAVEX_XAI_ISSUER_URL || 'https://auth.x.ai'),

  /** Issued by xAI for this application. */
  clientId() {
    const id = process.env.MORLAVEX_XAI_CLIENT_ID?.trim();
    if (id) return id;
    throw new Failure(
      'Signing in with an xAI account is not set up on this installation: MORLAVEX_XAI_CLIENT_ID is missing. Use an xAI API key instead.',
    );
  },

  /** Without it the account's usage is not shown. */
  billing() {
    const address = process.env.MORLAVEX_XAI_BILLING_URL;
    return address ? requireSafeAddress(address) : undefined;
  },

  /** xAI sends the browser back to the registered port. 0 takes any that is free. */
  callbackPort: () => Number(process.env.MORLAVEX_XAI_CALLBACK_PORT || 56121),
};

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/** Without its last slash. Credentials leave this machine only encrypted. */
export function requireSafeAddress(address: string) {
  const { protocol, hostname } = URL.canParse(address) ? new URL(address) : {};
  const isSafe =
    protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname ?? ''));
  if (isSafe) return address.replace(/\/+$/, '');
  throw new Failure(`An address of xAI must begin with https://, unlike "${address}"`);
}

/** Takes half a minute at most, and ends with the sign-in that it serves. */
export const askXaiSignIn = (address: string | URL, options: RequestInit, signal?: AbortSignal) =>
  fetchPatiently(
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
