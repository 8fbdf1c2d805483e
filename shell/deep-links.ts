import type { WebContents } from 'electron';
import type { BrowserAuthPayload } from '../shared/page-bridge.ts';
import { pushToPage } from './page-events.ts';

type Page = Pick<WebContents, 'send'>;

/**
 * Handles links such as `morlavex://…`, which bring a sign-in back from the system browser. The
 * last sign-in is kept until the page has taken it, since the link may arrive before there is a
 * window.
 */
export function createDeepLinks(scheme: string, openPages: () => Page[]) {
  let pending: BrowserAuthPayload | undefined;

  function broadcastBrowserAuthToken(payload: BrowserAuthPayload) {
    pending = payload;
    const pages = openPages();
    console.log('[Auth] broadcasting browser auth payload', {
      hasCustomToken: Boolean(payload.customToken),
      hasIdToken: Boolean(payload.idToken),
      windowCount: pages.length,
    });
    for (const page of pages) pushToPage(page, 'onBrowserAuthTokenEvent', payload);
  }

  function handleIncomingDeepLink(link: string) {
    console.log('[Auth] incoming deep link', withoutQuery(link));
    const payload = extractBrowserAuthPayloadFromDeepLink(link, scheme);
    if (payload) broadcastBrowserAuthToken(payload);
    else console.log('[Auth] ignored deep link without auth payload');
  }

  return {
    handleIncomingDeepLink,
    /** Handles the first link of our scheme on a command line. */
    handleCommandLine(args: readonly string[]) {
      const link = args.find((arg) => isDeepLink(arg, scheme));
      if (link) handleIncomingDeepLink(link);
    },
    deliverPendingTo(page: Page) {
      if (pending) pushToPage(page, 'onBrowserAuthTokenEvent', pending);
    },
    forgetPending() {
      pending = undefined;
    },
  };
}

export function extractBrowserAuthPayloadFromDeepLink(
  link: string,
  scheme: string,
): BrowserAuthPayload | undefined {
  if (!isDeepLink(link, scheme) || !URL.canParse(link)) return undefined;
  const query = new URL(link).searchParams;
  const customToken = query.get('customToken')?.trim();
  const idToken = (query.get('idToken') || query.get('token'))?.trim();
  if (!customToken && !idToken) return undefined;
  return { ...(customToken && { customToken }), ...(idToken && { idToken }) };
}

const isDeepLink = (text: string, scheme: string) =>
  text.toLowerCase().startsWith(`${scheme.toLowerCase()}://`);

/** The link without its query, which holds tokens that must not be logged. */
function withoutQuery(link: string) {
  if (!URL.canParse(link)) return 'invalid';
  const { protocol, host, pathname } = new URL(link);
  return `${protocol}//${host}${pathname}`;
}
