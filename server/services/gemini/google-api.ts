import type { Dispatcher, Response } from 'undici';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, isObject } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { delayIn } from '../../../shared/services/answer-words.ts';
import { retryAfterOf } from '../../../shared/services/http.ts';
import {
  type OrderWatch,
  paidRequest,
  type Upload,
} from '../../../shared/services/paid-request.ts';
import { networkRefusal } from '../../../shared/services/refusals.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { abortWhenSilent } from '../../utils/abort-when-silent.ts';
import { fetchPatiently } from '../../utils/patient-fetch.ts';
import type { ServiceRequest } from '../../utils/send-order.ts';
import { modelEnded } from '../providers/failures.ts';

const GOOGLE_API = 'https://generativelanguage.googleapis.com';
const MOST_REDIRECTS = 5;
const REDIRECTS = [301, 302, 303, 307, 308];
const CREDENTIALS = ['x-goog-api-key', 'authorization', 'cookie'];
/** The longest time without data. Answers may contain finished media and arrive slowly. */
const LONGEST_SILENCE_MS = 60_000;

export const googleApiAddress = (path: string) =>
  withoutTrailingSlashes(process.env.MORLAVEX_GEMINI_API_URL || GOOGLE_API) + path;

/**
 * Whether the user's key may be sent to an address. Answers, stored tasks and redirects can contain
 * any address, but only Google's may receive the key.
 */
function mayReceiveKey({ origin, protocol, hostname }: URL) {
  const { MORLAVEX_VERTEX_API_URL: vertex } = process.env;
  const own = [googleApiAddress(''), ...(vertex ? [vertex] : [])];
  if (own.some((address) => origin === new URL(address).origin)) return true;
  return protocol === 'https:' && hostname.endsWith('.googleapis.com');
}

/** The address with the key in its query, if the key may be sent there. Never log the result. */
export function withKey(address: string, apiKey: string) {
  const url = new URL(address);
  if (mayReceiveKey(url)) url.searchParams.set('key', apiKey);
  return url;
}

/** The address of a finished result, with the headers and the proxy needed to download it. */
export async function locateResult(address: string, apiKey: string) {
  const url = new URL(address);
  return {
    resultUrls: [url.href],
    resultHeaders: mayReceiveKey(url) ? { 'x-goog-api-key': apiKey } : undefined,
    resultProxy: await getGoogleApiProxyAgent(),
  };
}

let latest: { address: string; proxy: Dispatcher } | undefined;

/**
 * The proxy from the environment. Requests keep the proxy with which they began when the setting
 * changes.
 */
async function getGoogleApiProxyAgent() {
  const address = process.env.MORLAVEX_GOOGLE_API_PROXY_URL?.trim();
  if (!address) return undefined;
  if (latest?.address === address) return latest.proxy;
  if (!URL.canParse(address)) {
    throw new Failure('MORLAVEX_GOOGLE_API_PROXY_URL is not a web address');
  }
  const { ProxyAgent } = await import('undici');
  const { withOwnName } = await import('../../utils/own-name.ts');
  // No time limit: a video's answer may take many minutes, and the caller sets its own limit.
  const proxy = new ProxyAgent({ uri: address, headersTimeout: 0, bodyTimeout: 0 }).compose(
    withOwnName,
  );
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
 * Sends a request to Google. Redirects are followed here, since `fetch` would send the key to any
 * host that a redirect names.
 */
export async function fetchGoogleApi(
  address: string | URL,
  options: ServiceRequest = {},
): Promise<Response> {
  const { Headers } = await import('undici');
  const dispatcher = await getGoogleApiProxyAgent();
  const headers = new Headers(options.headers);
  let { body, method = body ? 'POST' : 'GET' } = options;
  let target = new URL(address);
  for (let redirects = 0; ; redirects += 1) {
    if (!mayReceiveKey(target)) for (const name of CREDENTIALS) headers.delete(name);
    const request = { ...options, method, body, headers, dispatcher };
    // Google's answers can contain addresses of other hosts, which have to be public.
    const send = mayReceiveKey(target) ? fetchPatiently : await loadPublicFetch();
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
  return text ? (parseJson(text) ?? { text }) : null;
}

interface Question extends ServiceRequest {
  /** The beginning of the error message, such as "Gemini Files API upload failed". */
  failure: string;
  requestSummary?: object;
  /**
   * The longest time without data. Only for requests that are answered at once: a generation sends
   * nothing until it is done.
   */
  longestSilenceMs?: number;
}

/** Sends a request and returns the answer. Throws when Google refuses it. */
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
  const { error } = fieldsOf(answer);
  const refusal = networkRefusal(httpStatus, error);
  if (refusal) throw refusal;
  // Without a `statusCode` the user sees Google's own message.
  throw new Failure(`${failure}: ${httpStatus}`, {
    providerError: answer,
    requestSummary,
    httpStatus,
    retryAfterMs: retryAfterOf(response) || delayIn(answer),
    // Google charges only for successful answers.
    isFree: isObject(error),
  });
}

/** Sends a request and returns the answer's fields. */
export async function askGoogle(address: string | URL, question: Question): Promise<Fields> {
  const { answer } = await sendToGoogle(address, question);
  const fields = fieldsOf(answer);
  const isTold = Object.keys(fields).some((name) => name !== 'text');
  if (isTold) return fields;
  // A proxy's error page says nothing about the task, and must not count as its end.
  throw new Failure(`${question.failure}: the answer says nothing`, { httpStatus: 502 });
}

/** Reads something that Google answers at once, such as the state of a task. */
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
  /** The model to recommend when Google no longer offers the requested one. */
  replacementModel?: string;
}

/** Sends a request that costs money. */
export async function sendPaidGoogleRequest(
  path: string,
  { apiKey, body, onStatus, cancelSignal, replacementModel, ...question }: PaidOrder,
) {
  const request = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'x-goog-api-key': apiKey },
    body: JSON.stringify(body),
    ...question,
  };
  try {
    const send = (upload: Upload) => askGoogle(googleApiAddress(path), { ...request, upload });
    return await paidRequest('Google', send, { onStatus, cancelSignal });
  } catch (error) {
    throw isModelMissing(error as Failure) ? modelEnded('Google', replacementModel, error) : error;
  }
}

/**
 * Whether the model doesn't exist any more. The status 404 alone may also mean a missing
 * interaction.
 */
export function isModelMissing({ httpStatus, providerError }: Failure) {
  const { message } = fieldsOf(fieldsOf(providerError).error);
  return httpStatus === 404 && /\bmodels?\b/i.test(`${message}`);
}

/**
 * Returns a function that reads a task: the first call returns the answer to the order, later calls
 * ask Google.
 */
export function readTaskStartingWith(first: Fields, ask: () => Promise<Fields>) {
  let known: Fields | undefined = first;
  return async () => {
    const answer = known ?? (await ask());
    known = undefined;
    return answer;
  };
}
