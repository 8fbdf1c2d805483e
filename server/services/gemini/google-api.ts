import type { Dispatcher, RequestInit, Response } from 'undici';
import { Failure } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { withoutTrailingSlashes } from '../../utils/cloud-base-url.ts';
import { paidRequest } from '../paid-request.ts';

const GOOGLE_API = 'https://generativelanguage.googleapis.com';
const MOST_REDIRECTS = 5;
const REDIRECTS = [301, 302, 303, 307, 308];
const CREDENTIALS = ['x-goog-api-key', 'authorization', 'cookie'];

export const googleApiAddress = (path: string) =>
  withoutTrailingSlashes(process.env.MORLAVEX_GEMINI_API_URL || GOOGLE_API) + path;

/** Answers, stored tasks and redirects can name any address; the user's key goes only to Google's. */
function takesKey({ origin, protocol, hostname }: URL) {
  if (origin === new URL(googleApiAddress('')).origin) return true;
  return protocol === 'https:' && hostname.endsWith('.googleapis.com');
}

/** The address with the key in it, where that may go. Keep it out of logs and errors. */
export function withKey(address: string, apiKey: string) {
  const url = new URL(address);
  if (takesKey(url)) url.searchParams.set('key', apiKey);
  return url;
}

let connections: { proxy: string; dispatcher: Dispatcher } | undefined;

/** Requests under way keep the connections that they began with when the proxy changes. */
async function googleConnections() {
  const { Agent, ProxyAgent } = await import('undici');
  const proxy = process.env.MORLAVEX_GOOGLE_API_PROXY_URL?.trim() ?? '';
  if (connections?.proxy === proxy) return connections;
  // A video is answered after many minutes. Whoever asks for it sets the limit.
  const patience = { headersTimeout: 0, bodyTimeout: 0 };
  if (proxy && !URL.canParse(proxy)) {
    throw new Failure('MORLAVEX_GOOGLE_API_PROXY_URL is not a web address');
  }
  const dispatcher = proxy ? new ProxyAgent({ uri: proxy, ...patience }) : new Agent(patience);
  if (proxy) {
    const address = maskProxyUrl(proxy);
    console.log(`[Google API] Routing direct fetch through provider proxy ${address}`);
  }
  connections = { proxy, dispatcher };
  return connections;
}

function maskProxyUrl(proxy: string) {
  const url = new URL(proxy);
  if (url.username || url.password) url.username = url.password = '***';
  return url.href;
}

/**
 * Every request to Google. It follows redirects by itself: `fetch` would hand the key to whatever
 * host a redirect names.
 */
export async function fetchGoogleApi(
  address: string | URL,
  options: RequestInit = {},
): Promise<Response> {
  const { fetch, Headers } = await import('undici');
  const { proxy, dispatcher } = await googleConnections();
  const headers = new Headers(options.headers);
  let { body, method = body ? 'POST' : 'GET' } = options;
  let target = new URL(address);
  for (let redirects = 0; ; redirects += 1) {
    if (!takesKey(target)) for (const name of CREDENTIALS) headers.delete(name);
    const request = { ...options, method, body, headers, dispatcher };
    const response = await fetch(target, { ...request, redirect: 'manual' });
    const location = response.headers.get('location');
    const leadsOn = REDIRECTS.includes(response.status) && location;
    if (!leadsOn || options.redirect === 'manual') return response;

    await response.body?.cancel();
    if (redirects === MOST_REDIRECTS) {
      const what = proxy ? 'Google API proxy request' : 'Google API request';
      throw new Failure(`${what} exceeded redirect limit for ${target.hostname}`);
    }
    target = new URL(location, target);
    if (response.status === 303) {
      [method, body] = ['GET', undefined];
      for (const name of ['content-type', 'content-length']) headers.delete(name);
    }
  }
}

export const textOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

export async function parseJsonOrText(response: Response): Promise<unknown> {
  const text = await response.text();
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    return { text };
  }
}

interface Question extends RequestInit {
  /** What has failed when Google refuses: "Gemini Files API upload failed". */
  failure: string;
  requestSummary?: object;
}

/** An answer that is no refusal. */
async function ask(address: string | URL, { failure, requestSummary, ...options }: Question) {
  const response = await fetchGoogleApi(address, options);
  if (response.ok) return response;
  // No `statusCode`: the user then reads Google's own reason.
  throw new Failure(`${failure}: ${response.status}`, {
    ...{ providerError: await parseJsonOrText(response), requestSummary },
    httpStatus: response.status,
  });
}

export async function askGoogle(address: string | URL, question: Question) {
  const response = await ask(address, question);
  const answer = fieldsOf(await parseJsonOrText(response));
  // The page of a proxy says nothing about a task, and must not pass for its end.
  if (typeof answer.text === 'string' && /^\s*</.test(answer.text)) {
    throw new Failure(`${question.failure}: the answer is a web page`, { httpStatus: 502 });
  }
  return { answer, headers: response.headers };
}

/** Orders something that costs money. */
export const payGoogle = (address: string, question: Question) =>
  paidRequest('Google', () => askGoogle(address, question));

export const downloadFromGoogle = async (address: string | URL, question: Question) =>
  Buffer.from(await (await ask(address, question)).arrayBuffer());
