import type { FormData, RequestInit, Response } from 'undici';
import { retryAfterOf } from '../../../shared/services/http.ts';
import { fetchPatiently } from '../../utils/patient-fetch.ts';

/** A question that costs nothing can be asked again, and others wait behind it. */
const LONGEST_LOOK_MS = 60_000;
export const lookTimeout = () => AbortSignal.timeout(LONGEST_LOOK_MS);

/** Bytes in a second, on a line that is still of use. */
const SLOWEST_UPLOAD = 50_000;
export const uploadTimeout = (size: number) =>
  AbortSignal.timeout(LONGEST_LOOK_MS + Math.ceil((size / SLOWEST_UPLOAD) * 1000));

export interface ServiceAnswer {
  ok: boolean;
  statusCode: number;
  /** 0 when the service names no time to come back. */
  retryAfterMs: number;
  text: string;
  /** What the text says as JSON; nothing for an empty one, or the page of a proxy. */
  json: unknown;
}

interface Question {
  apiKey: string;
  /** Among them the key, as the service wants to see it. */
  headers: Record<string, string>;
  /** GET without a body, else POST. */
  method?: string;
  body?: object | FormData;
  /** Without one, a question ends after a minute, and one with a body when its work is done. */
  signal?: AbortSignal;
  send?: (address: string, request: RequestInit) => Promise<Response>;
}

/** Sends one request to a media service, and reads what it says. */
export async function askService(
  address: string,
  { apiKey, headers, body, method = body ? 'POST' : 'GET', signal, send }: Question,
): Promise<ServiceAnswer> {
  const isForm = body?.constructor.name === 'FormData';
  const response = await (send ?? fetchPatiently)(address, {
    method,
    signal: signal ?? (body ? undefined : lookTimeout()),
    headers: { ...(!isForm && { 'Content-Type': 'application/json' }), ...headers },
    body: isForm ? (body as FormData) : body && JSON.stringify(body),
  });
  // An error may quote the request, and its text is shown and logged.
  const text = (await response.text()).replaceAll(apiKey, '[redacted]');
  const { ok, status: statusCode } = response;
  return { ok, statusCode, retryAfterMs: retryAfterOf(response), text, json: parse(text) };
}

const LONGEST_PREVIEW = 300;

/** What a text that is no JSON says: of the page of a proxy, only its title is for people. */
export function previewOf(text: string) {
  const [, title] = /<title[^>]*>([^<]*)/i.exec(text) ?? [];
  return (title ?? (/^\s*</.test(text) ? '' : text)).trim().slice(0, LONGEST_PREVIEW);
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
