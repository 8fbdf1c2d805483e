import { app, outsideSchemeNames, startWithLink } from './app.ts';
import { openBrowserWindow, type PageTarget } from './chromium.ts';
import { strict } from './strict.ts';

export const shell = strict('shell', {
  /** The stand-in plays the system too: the address opens in a window of the same browser. */
  async openExternal(url: string) {
    if (!URL.canParse(url)) throw new Error('Invalid URL');
    if (isOwnLink(url)) startWithLink(url);
    else await openBrowserWindow(app.getPath('userData'), url);
  },
});

const isOwnLink = (url: string) =>
  outsideSchemeNames().some((scheme) => url.toLowerCase().startsWith(`${scheme}:`));

/** Watches a page of the outside browser for links that belong to the application. */
export async function watchOutsidePage({ session }: PageTarget) {
  session.on('Fetch.requestPaused', async ({ requestId, request }) => {
    startWithLink(request.url);
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  });
  const patterns = outsideSchemeNames().map((scheme) => ({ urlPattern: `${scheme}:*` }));
  await Promise.all([
    ...(patterns.length > 0 ? [session.send('Fetch.enable', { patterns })] : []),
    session.send('Runtime.runIfWaitingForDebugger'),
  ]);
}
