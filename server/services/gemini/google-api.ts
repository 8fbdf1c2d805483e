import type { Dispatcher, RequestInit, Response } from 'undici';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { retryAfterOf } from '../../../shared/services/http.ts';
import { type OrderWatch, paidRequest } from '../../../shared/services/paid-request.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { abortWhenSilent } from '../../utils/abort-when-silent.ts';
import { fetchPatiently } from '../../utils/patient-fetch.ts';
import { modelEnded } from '../providers/failures.ts';

const GOOGLE_API = 'https://generativelanguage.googleapis.com';
const MOST_REDIRECTS = 5;
const REDIRECTS = [301, 302, 303, 307, 308];
const CREDENTIALS = ['x-goog-api-key', 'authorization', 'cookie'];
/** Finished pictures and clips may stand in an answer, and come slowly. */
const LONGEST_SILENCE_MS = 60_000;

export const googleApiAddress = (path: string) =>
  withoutTrailingSlashes(process.env.MORLAVEX_GEMINI_API_URL || GOOGLE_API) + path;

/** Answers, stored tasks and redirects can name any address; the user's key goes only to Google's. */
function takesKey({ origin, protocol, hostname }: URL) {
  const { MORLAVEX_VERTEX_API_URL: vertex } = process.env;
  const own = [googleApiAddress(''), ...(vertex ? [vertex] : [])];
  if (own.some((address) => origin === new URL(address).origin)) return true;
  return protocol === 'https:' && hostname.endsWith('.googleapis.com');
}

/** The address with the key in it, where that may go. Keep it out of logs and errors. */
export function withKey(address: string, apiKey: string) {
  const url = new URL(address);
  if (takesKey(url)) url.searchParams.set('key', apiKey);
  return url;
}

/** Where a finished clip or picture lies, for a task's record. */
export async function resultAt(address: string, apiKey: string) {
  const url = new URL(address);
  return {
    resultUrls: [url.href],
    resultHeaders: takesKey(url) ? { 'x-goog-api-key': apiKey } : undefined,
    resultProxy: await currentProxy(),
  };
}

let latest: { address: string; proxy: Dispatcher } | undefined;

/** Requests under way keep the proxy that they began with when the setting changes. */
async function currentProxy() {
  const address = process.env.MORLAVEX_GOOGLE_API_PROXY_URL?.trim();
  if (!address) return undefined;
  if (latest?.address === address) return latest.proxy;
  if (!URL.canParse(address)) {
    throw new Failure('MORLAVEX_GOOGLE_API_PROXY_URL is not a web address');
  }
  const { ProxyAgent } = await import('undici');
  // A video is answered after many minutes. Whoever asks for it sets the limit.
  const proxy = new ProxyAgent({ uri: address, headersTimeout: 0, bodyTimeout: 0 });
  const shown = maskProxyUrl(address);
  console.log(`[Google API] Routing direct fetch through provider proxy ${shown}`);
  latest = { address, proxy };
  return proxy;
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
  const { Headers } = await import('undici');
  const dispatcher = await currentProxy();
  const headers = new Headers(options.headers);
  let { body, method = body ? 'POST' : 'GET' } = options;
  let target = new URL(address);
  for (let redirects = 0; ; redirects += 1) {
    if (!takesKey(target)) for (const name of CREDENTIALS) headers.delete(name);
    const request = { ...options, method, body, headers, dispatcher };
    // Google's answers name addresses too.
    const send = takesKey(target) ? fetchPatiently : await loadPublicFetch();
    const response = await send(target.href, { ...request, redirect: 'manual' });
    const location = response.headers.get('location');
    const leadsOn = REDIRECTS.includes(response.status) && location;
    if (!leadsOn || options.redirect === 'manual') return response;

    await response.body?.cancel();
    if (redirects === MOST_REDIRECTS) {
      const what = dispatcher ? 'Google API proxy request' : 'Google API request';
      throw new Failure(`${what} exceeded redirect limit for ${target.hostname}`);
    }
    target = new URL(location, target);
    if (response.status === 303) {
      [method, body] = ['GET', undefined];
      for (const name of ['content-type', 'content-length']) headers.delete(name);
    }
  }
}

const loadPublicFetch = async () => (await import('../../utils/public-fetch.ts')).fetchPublicly;

async function readAnswer({ body }: Response, onPart: () => void): Promise<unknown> {
  const parts: Uint8Array[] = [];
  for await (const part of body ?? []) {
    onPart();
    parts.push(part);
  }
  const text = Buffer.concat(parts).toString();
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
  /** For what is answered at once: an order is silent until its work is done. */
  longestSilenceMs?: number;
}

/** An answer that is no refusal. */
export async function sendToGoogle(
  address: string | URL,
  { failure, requestSummary, longestSilenceMs, ...options }: Question,
) {
  const ask = async (signal = options.signal, onPart = () => {}) => {
    const response = await fetchGoogleApi(address, { ...options, signal });
    return { response, answer: await readAnswer(response, onPart) };
  };
  const { response, answer } = await (longestSilenceMs
    ? abortWhenSilent(longestSilenceMs, ask)
    : ask());
  const { ok, status: httpStatus, headers } = response;
  if (ok) return { answer, headers };
  // No `statusCode`: the user then reads Google's own reason.
  throw new Failure(`${failure}: ${httpStatus}`, {
    providerError: answer,
    requestSummary,
    httpStatus,
    retryAfterMs: retryAfterOf(response) || retryDelayIn(answer),
  });
}

/** Google says in the answer's body when an order may come again: "34s". */
function retryDelayIn(answer: unknown) {
  const { details } = fieldsOf(fieldsOf(answer).error);
  const delays = [details].flat().map((detail) => fieldsOf(detail).retryDelay);
  return Math.max(0, ...delays.map((delay) => Number.parseFloat(`${delay}`) * 1000 || 0));
}

/** What Google tells about a thing. */
export async function askGoogle(address: string | URL, question: Question): Promise<Fields> {
  const { answer } = await sendToGoogle(address, question);
  const fields = fieldsOf(answer);
  const isTold = Object.keys(fields).some((name) => name !== 'text');
  if (isTold) return fields;
  // The page of a proxy says nothing about a task, and must not pass for its end.
  throw new Failure(`${question.failure}: the answer says nothing`, { httpStatus: 502 });
}

/** The same for questions that are answered at once. */
export const readFromGoogle = (
  address: string,
  apiKey: string,
  question: Pick<Question, 'failure' | 'requestSummary'>,
) =>
  askGoogle(address, {
    headers: { 'x-goog-api-key': apiKey },
    longestSilenceMs: LONGEST_SILENCE_MS,
    ...question,
  });

interface PaidOrder extends Pick<Question, 'failure' | 'requestSummary'>, OrderWatch {
  apiKey: string;
  body: object;
  signal?: AbortSignal;
  /** A model to name when Google has ended the one of this order. */
  living?: string;
}

/** Orders something that costs money. */
export async function payGoogle(
  path: string,
  { apiKey, body, onStatus, recall, living, ...question }: PaidOrder,
) {
  const request = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'x-goog-api-key': apiKey },
    body: JSON.stringify(body),
    ...question,
  };
  try {
    const send = () => askGoogle(googleApiAddress(path), request);
    return await paidRequest('Google', send, { onStatus, recall });
  } catch (error) {
    throw isAboutModel(error as Failure) ? modelEnded('Google', living, error) : error;
  }
}

/** "models/… is not found for API version v1beta": it may as well be an interaction that is gone. */
export function isAboutModel({ httpStatus, providerError }: Failure) {
  const { message } = fieldsOf(fieldsOf(providerError).error);
  return httpStatus === 404 && /\bmodels?\b/i.test(`${message}`);
}

/** What became of a task: first as its order was answered, then as Google tells when asked. */
export function startingWith(first: Fields, ask: () => Promise<Fields>) {
  let known: Fields | undefined = first;
  return async () => {
    const answer = known ?? (await ask());
    known = undefined;
    return answer;
  };
}
