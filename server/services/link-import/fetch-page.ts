import { type Dispatcher, ProxyAgent, type RequestInit, type Response } from 'undici';
import { isPrivateOrLocalHostname } from '../../../shared/link-urls.ts';
import { fetchPublicly } from '../../utils/public-fetch.ts';

export const USER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 Chrome/126 Safari/537.36';
/** Some sites show their posts only to those who draw previews of links. */
export const CRAWLERS = [
  'facebookexternalhit/1.1 (+http://www.facebook.com/externalhit_uatext.php)',
  'Twitterbot/1.0',
  'Slackbot-LinkExpanding 1.0 (+https://api.slack.com/robots)',
];

export const FETCH_TIMEOUT_MS = 4000;
const MAX_JSON_BYTES = 4 * 1024 ** 2;
const PAGE = 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8';

/** People behind a proxy reach the web through it alone. */
export function personalProxy() {
  const address = (process.env.YTDLP_PROXY || process.env.HTTPS_PROXY)?.trim();
  return address && !address.includes('://') ? `http://${address}` : address || undefined;
}

let proxy: { address: string; agent: Dispatcher } | undefined;

/** Many a proxy stands on the person's own computer, and would lead a redirect back to it. */
const refuseInside: Dispatcher.DispatcherComposeInterceptor = (dispatch) => (options, handler) => {
  const { hostname } = new URL(String(options.origin));
  if (isPrivateOrLocalHostname(hostname)) throw new Error(`${hostname} is no public address`);
  return dispatch(options, handler);
};

/** Fetches something to which a link has led. */
export function fetchLinked(url: string, options: RequestInit) {
  const address = personalProxy();
  if (address !== proxy?.address)
    proxy = address ? { address, agent: new ProxyAgent(address).compose(refuseInside) } : undefined;
  return fetchPublicly(url, { ...options, dispatcher: proxy?.agent });
}

/** The time limit covers the body as well. */
export const fetchPage = (url: string, timeoutMs: number, crawler?: string) =>
  fetchLinked(url, {
    headers: {
      Accept: PAGE,
      'User-Agent': crawler ?? USER_AGENT,
      ...(crawler && { 'Accept-Language': 'en-US,en;q=0.9' }),
    },
    signal: AbortSignal.timeout(timeoutMs),
  });

/** Nothing for a refusal, and for what is no JSON. */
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
  const text = await readLimitedText(response, MAX_JSON_BYTES);
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** No more of the body than that, and no further than until somebody has `seenEnough`. */
export async function readLimitedText(
  { body }: Pick<Response, 'body'>,
  most: number,
  seenEnough: (text: string) => boolean = () => false,
) {
  let text = '';
  let size = 0;
  const decoder = new TextDecoder();
  // Leaving the loop cancels the rest.
  for await (const part of body ?? []) {
    size += part.length;
    if (size > most) break;
    text += decoder.decode(part, { stream: true });
    if (seenEnough(text)) break;
  }
  return text;
}
