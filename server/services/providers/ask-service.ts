import type { FormData } from 'undici';
import { parseJson } from '../../../shared/parse-json.ts';
import { retryAfterOf } from '../../../shared/services/http.ts';
import type { Upload } from '../../../shared/services/provider-status.ts';
import { networkRefusal } from '../../../shared/services/refusals.ts';
import type { ServiceRequest } from '../../utils/send-order.ts';

/** The time limit for free requests, which can be repeated. Others may be waiting for them. */
const LONGEST_LOOK_MS = 60_000;
export const lookTimeout = () => AbortSignal.timeout(LONGEST_LOOK_MS);

/** The slowest upload that is still waited for, in bytes per second. */
const SLOWEST_UPLOAD = 50_000;
const uploadTimeout = (size: number) =>
  AbortSignal.timeout(LONGEST_LOOK_MS + Math.ceil((size / SLOWEST_UPLOAD) * 1000));

/** Ends the upload of an input when it takes too long, or when the person cancels the order. */
export const uploadSignal = (size: number, cancelSignal?: AbortSignal) =>
  AbortSignal.any([uploadTimeout(size), cancelSignal ?? []].flat());

export interface ServiceAnswer {
  ok: boolean;
  statusCode: number;
  /** The waiting time that the service asks for, in milliseconds; 0 when it names none. */
  retryAfterMs: number;
  text: string;
  /** The parsed JSON; undefined for an empty answer or a proxy's error page. */
  json: unknown;
}

interface Question {
  apiKey: string;
  /** The request's headers, including the key in the form that the service expects. */
  headers: Record<string, string>;
  /** GET by default, or POST with a body. */
  method?: string;
  body?: object | FormData;
  /**
   * Without a signal, a request without a body ends after a minute, and one with a body when the
   * service has answered.
   */
  signal?: AbortSignal;
  /** For a paid request. */
  upload?: Upload;
}

/**
 * Sends a request to a service's own address. A redirect to another host gets neither the key nor
 * the body, and can't lead into the local network.
 */
export async function sendToService(
  address: string,
  request: ServiceRequest,
  largestAnswer?: number,
) {
  // Loaded with the first request, since loading it would delay the start.
  const { fetchFromService } = await import('../../utils/public-fetch.ts');
  return fetchFromService(address, address, request, largestAnswer);
}

/** Sends one request to a provider and reads the answer. */
export async function askService(
  address: string,
  { apiKey, headers, body, method = body ? 'POST' : 'GET', signal, upload }: Question,
): Promise<ServiceAnswer> {
  const isForm = body?.constructor.name === 'FormData';
  const response = await sendToService(address, {
    method,
    upload,
    signal: signal ?? (body ? undefined : lookTimeout()),
    headers: { ...(!isForm && { 'Content-Type': 'application/json' }), ...headers },
    body: isForm ? (body as FormData) : body && JSON.stringify(body),
  });
  // Remove the key, since an error may quote the request, and its text is shown and logged.
  const text = (await response.text()).replaceAll(apiKey, '[redacted]');
  const { ok, status: statusCode } = response;
  const json = parseJson(text);
  const refusal = networkRefusal(statusCode, json);
  if (refusal) throw refusal;
  return { ok, statusCode, retryAfterMs: retryAfterOf(response), text, json };
}

const LONGEST_PREVIEW = 300;

/** The readable part of an answer that isn't JSON. Of a web page that is only the title. */
export function previewOf(text: string) {
  const [, title] = /<title[^>]*>([^<]*)/i.exec(text) ?? [];
  return (title ?? (/^\s*</.test(text) ? '' : text)).trim().slice(0, LONGEST_PREVIEW);
}
