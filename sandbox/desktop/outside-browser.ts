import { app, outsideSchemeNames, startWithLink } from './app.ts';
import { openBrowserWindow, type PageTarget } from './chromium.ts';
import { catchLinks } from './page-script.js';
import { failOnUnknownParts } from './strict.ts';

export const shell = failOnUnknownParts('shell', {
  /**
   * Opens an address in a window of the same browser, which plays the part of the system's browser.
   */
  async openExternal(url: string) {
    if (!URL.canParse(url)) throw new Error('Invalid URL');
    if (isOwnLink(url)) startWithLink(url);
    else await openBrowserWindow(app.getPath('userData'), url);
  },
});

const isOwnLink = (url: string) =>
  outsideSchemeNames().some((scheme) => url.toLowerCase().startsWith(`${scheme}:`));

/** Watches a page of the outside browser for links with the application's own schemes. */
export async function watchOutsidePage({ session }: PageTarget) {
  const binding = `_${crypto.randomUUID().replaceAll('-', '')}`;
  const settings = JSON.stringify({ binding, schemes: outsideSchemeNames() });
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === binding) startWithLink(payload);
  });
  // The page's script doesn't see redirects and new windows. For those the browser shows its own
  // question too.
  session.on('Network.requestWillBeSent', ({ request }) => {
    if (isOwnLink(request.url)) startWithLink(request.url);
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Network.enable'),
    session.send('Runtime.addBinding', { name: binding }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${catchLinks})(${settings})`,
      runImmediately: true,
    }),
    session.send('Runtime.runIfWaitingForDebugger'),
  ]);
}
