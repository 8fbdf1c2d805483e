/*
 * Serves the sign-in form on `GET /login` and handles its submission on `POST /login`. Both
 * handlers first take the return scheme from the query, and without a usable one they answer 400
 * with a page that leads nowhere. A submitted address is looked up or signed up, and the answer is
 * a page whose link carries a custom token back to the application. Every answer goes through one
 * wrapper that adds the common HTML, style and headers.
 */
import { Answer, type Area, type Call } from '../http/call.ts';
import { type Accounts, isEmail } from './accounts.ts';

/**
 * A stand-in for the maker's sign-in web page: any e-mail address signs in, and a deep link opens
 * the application.
 */
export function signInPage(accounts: Accounts): Area {
  function show(call: Call) {
    return schemeOf(call) ? page(form()) : page(NO_WAY_BACK, 400);
  }

  async function signIn(call: Call) {
    const scheme = schemeOf(call);
    if (!scheme) return page(NO_WAY_BACK, 400);
    const email = (await call.urlEncoded()).get('email') ?? '';
    if (!isEmail(email)) return page(form(email, 'Enter an e-mail address.'), 400);
    // An unknown address gets an account on the spot: `signUp` runs only when `findByEmail` gives
    // null or undefined.
    const account = accounts.findByEmail(email) ?? (await accounts.signUp(email));
    if (!account || account.disabled) {
      return page(form(email, 'This account cannot sign in.'), 403);
    }
    return page(
      wayBack(account.email, `${scheme}://auth?customToken=${accounts.customToken(account)}`),
    );
  }

  return { routes: { 'GET /login': show, 'POST /login': signIn } };
}

/**
 * The names are in lower case because `schemeOf` lowers the scheme before it compares.
 */
const OPENS_SOMETHING_ELSE = ['http', 'https', 'javascript', 'data', 'file'];

/**
 * The URL scheme of the application that opened this page, or an empty text when a browser would
 * handle it itself.
 */
function schemeOf(call: Call) {
  const scheme = call.query.get('returnScheme')?.toLowerCase() ?? '';
  const safe = /^[a-z][a-z0-9+.-]*$/.test(scheme) && !OPENS_SOMETHING_ELSE.includes(scheme);
  return safe ? scheme : '';
}

/**
 * The form has no `action`, so the browser posts to the current URL and `returnScheme` stays in
 * the query for `signIn`. `problem` is inserted as markup, so it must be a fixed text from the
 * code, while the typed address is escaped.
 */
const form = (email = '', problem = '') => `
<h1>Sign in to Morlavex</h1>
<p>Any address works. It stays on this computer, and no message is sent.</p>
<form method="post">
  <label for="email">Email</label>
  <input id="email" name="email" type="email" required autofocus autocomplete="email"
    placeholder="you@example.com" value="${escapeHtml(email)}" data-testid="sandbox-email">
  ${problem && `<p class="problem" role="alert">${problem}</p>`}
  <button data-testid="sandbox-sign-in">Continue</button>
</form>`;

/**
 * The refresh follows the link at once; the button is there for browsers that don't open the
 * application by themselves.
 */
const wayBack = (email: string, link: string) => `
<meta http-equiv="refresh" content="0; url=${escapeHtml(link)}">
<h1>You are signed in</h1>
<p>as <strong>${escapeHtml(email)}</strong>. Morlavex should open by itself.</p>
<a class="button" href="${escapeHtml(link)}" data-testid="sandbox-open">Open Morlavex</a>`;

const NO_WAY_BACK = `
<h1>No way back</h1>
<p>This page signs you in to the Morlavex application. Start from its sign-in screen.</p>`;

/**
 * The policy blocks scripts and outside resources but must allow inline styles, because `page`
 * puts `STYLE` into the document. `no-store` keeps the page with the token out of caches.
 */
const HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Content-Security-Policy':
    "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
  'Referrer-Policy': 'no-referrer',
  'Cache-Control': 'no-store',
};

const page = (content: string, status = 200) =>
  new Answer(
    `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Morlavex sign-in (sandbox)</title>
<style>${STYLE}</style>
</head>
<body><main><span class="badge">Sandbox</span>${content}</main></body>
</html>`,
    HEADERS,
    status,
  );

const STYLE = `
:root { color-scheme: dark; font: 14px/1.5 Geist, system-ui, sans-serif; }
* { box-sizing: border-box; }
body { margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 24px;
  color: #ededee; background: #0b0b0c radial-gradient(#1b1b1d 1px, transparent 1px) 0 0 / 24px 24px; }
main { width: 100%; max-width: 380px; padding: 32px; background: #111; border: 1px solid #222;
  border-radius: 14px; }
.badge { padding: 4px 8px; font-size: 11px; color: #6b97ff; background: #6b97ff1f; border-radius: 7px; }
h1 { margin: 20px 0 4px; font-size: 24px; font-weight: 500; letter-spacing: -0.02em; }
p { margin: 0 0 24px; color: #9a9aa0; overflow-wrap: anywhere; }
strong { font-weight: 500; color: #ededee; }
label { display: block; margin-bottom: 8px; font-size: 12px; color: #9a9aa0; }
input { width: 100%; height: 40px; padding: 0 12px; font: inherit; color: inherit; background: #0b0b0c;
  border: 1px solid #222; border-radius: 7px; }
input::placeholder { color: #7f7f87; }
.problem { margin: 8px 0 0; color: #f87171; }
button, .button { display: block; width: 100%; margin-top: 16px; padding: 10px; font: inherit;
  font-weight: 600; text-align: center; text-decoration: none; color: #000; background: #fff; border: 0;
  border-radius: 7px; cursor: pointer; }
:focus-visible { outline: 2px solid #6b97ff; outline-offset: 2px; }
`;

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
/**
 * All characters are replaced in a single pass, so the ampersands that the replacements bring in
 * are not escaped again.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);
