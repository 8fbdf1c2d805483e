import { app, outsideSchemeNames, startWithLink } from './app.ts';
import { openBrowserWindow, type PageTarget } from './chromium.ts';
import { catchLinks } from './page-script.js';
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
  const binding = `_${crypto.randomUUID().replaceAll('-', '')}`;
  const settings = JSON.stringify({ binding, schemes: outsideSchemeNames() });
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === binding) startWithLink(payload);
  });
  // Redirects and new windows pass by the page's script; there the browser asks its own question too.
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
