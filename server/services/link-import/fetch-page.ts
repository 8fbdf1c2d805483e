import { type Dispatcher, ProxyAgent, type RequestInit, type Response } from 'undici';
import { parseJson } from '../../../shared/parse-json.ts';
import { fetchPublicly } from '../../utils/public-fetch.ts';
import { refuseBehindProxy, userProxy } from '../../utils/user-proxy.ts';

export const USER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 Chrome/126 Safari/537.36';
/** The user agents of link preview services. Some sites show their posts only to these. */
export const CRAWLERS = [
  'facebookexternalhit/1.1 (+http://www.facebook.com/externalhit_uatext.php)',
  'Twitterbot/1.0',
  'Slackbot-LinkExpanding 1.0 (+https://api.slack.com/robots)',
];

export const FETCH_TIMEOUT_MS = 4000;
const MAX_JSON_BYTES = 4 * 1024 ** 2;
const PAGE = 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8';

let proxy: { address: string; agent: Dispatcher } | undefined;

const refuseInside: Dispatcher.DispatcherComposeInterceptor = (dispatch) => (options, handler) => {
  refuseBehindProxy(new URL(String(options.origin)).hostname).then((refusal) => {
    if (refusal) handler.onResponseError?.(undefined as never, refusal);
    else dispatch(options, handler);
  });
  return true;
};

/** Fetches an address that was found through a link. */
export function fetchLinked(url: string, options: RequestInit) {
  const address = userProxy();
  if (address !== proxy?.address)
    proxy = address ? { address, agent: new ProxyAgent(address).compose(refuseInside) } : undefined;
  return fetchPublicly(url, { ...options, dispatcher: proxy?.agent });
}

/** Fetches a page. The time limit includes its body. */
export const fetchPage = (url: string, timeoutMs: number, crawler?: string) =>
  fetchLinked(url, {
    headers: {
      Accept: PAGE,
      'User-Agent': crawler ?? USER_AGENT,
      ...(crawler && { 'Accept-Language': 'en-US,en;q=0.9' }),
    },
    signal: AbortSignal.timeout(timeoutMs),
  });

/** Fetches JSON; undefined when the request is refused or the answer isn't JSON. */
export async function fetchJsonWithTimeout(
  url: string,
  timeoutMs = FETCH_TIMEOUT_MS,
  cancel?: AbortSignal,
): Promise<unknown> {
  const timeout = AbortSignal.timeout(timeoutMs);
  const response = await fetchLinked(url, {
    headers: {
      Accept: 'application/json,text/javascript;q=0.9,*/*;q=0.8',
      'User-Agent': USER_AGENT,
    },
    signal: cancel ? AbortSignal.any([timeout, cancel]) : timeout,
  });
  if (!response.ok) {
    await response.body?.cancel();
    return undefined;
  }
  return parseJson(await readLimitedText(response, MAX_JSON_BYTES));
}

/** Reads the body as text up to a size limit, or until `seenEnough` returns true. */
export async function readLimitedText(
  { body, headers }: Pick<Response, 'body' | 'headers'>,
  most: number,
  seenEnough: (text: string) => boolean = () => false,
) {
  let text = '';
  let size = 0;
  let decoder: ReturnType<typeof createDecoder> | undefined;
  // Leaving the loop cancels the rest of the body.
  for await (const part of body ?? []) {
    size += part.length;
    if (size > most) break;
    decoder ??= createDecoder(headers.get('content-type'), part);
    text += decoder.decode(part, { stream: true });
    if (seenEnough(text)) break;
  }
  return text;
}

/** Decodes the text as the answer's header says or, without it, as the page says at its beginning. */
function createDecoder(contentType: string | null, beginning: Uint8Array) {
  const start = () => Buffer.from(beginning.subarray(0, 1024)).toString('latin1');
  const [, label] = CHARSET.exec(contentType ?? '') ?? CHARSET.exec(start()) ?? [];
  try {
    return new TextDecoder(label);
  } catch {
    return new TextDecoder();
  }
}

const CHARSET = /charset\s*=\s*["']?\s*([\w-]+)/i;
